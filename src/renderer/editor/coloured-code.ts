/** Code that stands outside an editor, in the editor's colours. The editor itself is loaded for it. */

let editor: typeof import('./monaco.ts') | undefined;
/** Once it is there, nobody waits for the next frame to get colours: a text that is typed into would flicker. */
async function loaded() {
  // Its colours are those of a dark window until somebody tells it of this one.
  if (!editor) [editor] = await Promise.all([import('./monaco.ts'), import('./follow-window.svelte.ts')]);
  return editor.monaco;
}

/** Some text and the class that gives it its colour. */
export type Piece = [text: string, colour: string];

/** A line as the code editor draws it in that language. */
export async function colouredLine(text: string, language: string): Promise<Piece[]> {
  return (await colouredLines(text, language))[0]!;
}

/** The pieces of a line are that line, sign for sign: where the editor makes something else of it, it stays plain. */
export async function colouredLines(text: string, language: string): Promise<Piece[][]> {
  const monaco = await loaded();
  const drawn = document.createElement('template');
  // A tab would become several blanks, and every place behind it another; a carriage return would begin a line.
  drawn.innerHTML = await monaco.editor.colorize(text.replace(/[\t\r]/g, ' '), language, {});
  const spans = [...drawn.content.children].filter((line) => line.tagName !== 'BR');
  const lines = text.split('\n');
  return lines.map((line, index) => {
    let at = 0;
    const pieces = [...(spans[index]?.children ?? [])].map((span): Piece => {
      const from = at;
      at += span.textContent!.length;
      return [line.slice(from, at), span.className];
    });
    return spans.length === lines.length && at === line.length ? pieces : [[line, '']];
  });
}

/** The editor's language that people call by this name, or by the ending of its files: "sh", "kt", "C++". */
export async function languageCalled(name: string): Promise<string | null> {
  const monaco = await loaded();
  const wanted = name.toLowerCase();
  const called = monaco.languages
    .getLanguages()
    .find(
      ({ id, aliases = [], extensions = [] }) =>
        id === wanted || extensions.includes(`.${wanted}`) || aliases.some((alias) => alias.toLowerCase() === wanted),
    );
  return called?.id ?? null;
}
