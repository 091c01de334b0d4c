import { withoutEscapes } from '../../shared/escapes.ts';

/** What a run says when it begins to follow an app's log. */
const ANNOUNCEMENT = /^\s*▸ Log for ([a-z]\w*(?:\.[a-z_]\w*)+)(?:, process \d+)?\s*$/i;
const KIND_OF_BUILD = /\.(?:debug|dev|develop|staging|stage|qa|beta|alpha|internal|test|release|prod)$/i;

const MARK = '\x1b[1;38;2;133;160;236m';
const PLAIN = '\x1b[0m';
const COLOUR = /\x1b\[[\d;]*m/g;

/** The app that a line announces. */
export function packageOf(line: string): string | null {
  return ANNOUNCEMENT.exec(withoutEscapes(line))?.[1] ?? null;
}

/** The names an app goes by in its log: its id, and the id without the kind of build. The longest comes first. */
export function namesOf(app: string): string[] {
  const base = app.replace(KIND_OF_BUILD, '');
  return base !== app && base.includes('.') ? [app, base] : [app];
}

/** Marks the names in a line; the colour in force before a name goes on after it. */
export function highlight(line: string, names: readonly string[]): string {
  if (!names.some((name) => line.includes(name))) return line;
  const anyName = new RegExp(names.map((name) => name.replaceAll('.', '\\.')).join('|'), 'g');
  return line.replace(anyName, (name, at: number) => {
    const colour = line.slice(0, at).match(COLOUR)?.at(-1) ?? '';
    return MARK + name + PLAIN + colour;
  });
}
