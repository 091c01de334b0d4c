/** A Gradle build script, Groovy or Kotlin, read as text: blocks with a name, and the words inside them. */
interface Block {
  /** What stands before the opening brace. */
  head: string;
  body: string;
}

/**
 * Scripts are read on opening, whoever wrote them, and the window waits: so no text here is gone through again from each
 * of its characters. A comment that is never closed goes to the end, and a longer text in quotes is none.
 */
const COMMENT = /\/\*(?:[\s\S]*?\*\/|[\s\S]*)/g;
const QUOTED = /"(?:\\.|[^"\\\n]){0,1000}"|'(?:\\.|[^'\\\n]){0,1000}'/;
const TOKENS = new RegExp(`("""[\\s\\S]*?"""|${QUOTED.source})|(?:\\s+|//[^\\n]*|${COMMENT.source})+`, 'g');

/** Removes comments, and of each gap all but one blank; texts in quotes stay, also those that look like comments. */
export function withoutComments(script: string): string {
  return script.replace(
    TOKENS,
    (gap, text: string | undefined) => text ?? (gap.replace(COMMENT, ' ').includes('\n') ? '\n' : ' '),
  );
}

/** The blocks at the top of a script, or of another block's body. A brace that is never closed ends the list. */
export function blocksOf(script: string): Block[] {
  const blocks: Block[] = [];
  const tokens = new RegExp(`${QUOTED.source}|[{};\\n]`, 'g');
  let depth = 0;
  let headStart = 0;
  let bodyStart = 0;
  let head = '';
  for (let token = tokens.exec(script); token; token = tokens.exec(script)) {
    const [mark] = token;
    if (mark === '{') {
      if (depth === 0) {
        head = script.slice(headStart, token.index).trim();
        bodyStart = tokens.lastIndex;
      }
      depth += 1;
    } else if (mark === '}') {
      depth -= 1;
      if (depth < 0) break;
      if (depth === 0) {
        blocks.push({ head, body: script.slice(bodyStart, token.index) });
        headStart = tokens.lastIndex;
      }
    } else if (depth === 0 && mark.length === 1) headStart = tokens.lastIndex;
  }
  return blocks;
}

/** The bodies of all blocks with this name, one after the other: a script may open a block twice. */
export function bodyOf(script: string, name: string): string {
  return blocksOf(script)
    .filter((block) => block.head === name)
    .map((block) => block.body)
    .join('\n');
}

/** The texts in quotes. */
export function quoted(text: string): string[] {
  return [...text.matchAll(/"([^"\n]*)"|'([^'\n]*)'/g)].map((match) => match[1] ?? match[2]!);
}

/** The text given to a property: `name = "x"`, `name "x"`, `name("x")`, `name.set("x")`. */
export function textOf(body: string, name: string): string | undefined {
  return new RegExp(`(?:^|[\\s;.])${name}(?:\\.set)?\\s*(?:=|\\()?\\s*["']([^"'\\n$]+)["']`).exec(body)?.[1];
}

const NOT_A_NAME = /^(?:all|each|configureEach|forEach|withType|whenObjectAdded|matching)\b/;

/** What a container of build types or flavours declares: `free { }`, `create("free") { }`, `val free by creating { }`. */
export function namedBlocks(body: string): { name: string; body: string }[] {
  return blocksOf(body).flatMap(({ head, body }) => {
    if (NOT_A_NAME.test(head)) return [];
    const name = quoted(head)[0] ?? /^(?:val\s+)?(\w+)/.exec(head)?.[1];
    return name ? [{ name, body }] : [];
  });
}
