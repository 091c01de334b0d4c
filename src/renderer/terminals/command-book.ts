/** The commands that were run at shell prompts, by project, and which of them are worth offering again. */
import { isRecord } from '../state/storage.ts';

export type RememberedCommand = {
  text: string;
  count: number;
  /** When it was last run (ms). */
  last: number;
  pinned?: true;
};
/** By the project's folder. Changing it makes a new one. */
export type CommandBook = ReadonlyMap<string, readonly RememberedCommand[]>;

export const COMMANDS_KEY = 'tarvik.terminalCommands';
const MAX_KEPT = 120;
const MAX_PROJECTS = 40;
const MAX_LENGTH = 400;
const MIN_LENGTH = 3;
const CHIPS = 8;
const HALF_LIFE_MS = 14 * 24 * 60 * 60_000;

const TRIVIAL = new Set(
  'ls ll la l cd pwd clear cls exit logout history reset true false fg bg jobs z j .. ... ~'.split(' '),
);
const NAMES = String.raw`(?:pass(?:word|wd|phrase)?|[_-]pwd|secret|token|(?:api|private|access)[_-]?key|[a-z\d]_key|credential)s?`;
/** What looks as if it carried a credential is not written down. */
const SECRET = new RegExp(
  [
    // Given by name, in a variable, an option or a header: SECRET_ACCESS_KEY=…, --password …
    String.raw`${NAMES}(?:_\w+)*\s*[=:]`,
    String.raw`\s-[\w-]*${NAMES}(?:[_-](?:access|key|value))*\s+[^\s-]`,
    String.raw`_(?:auth)?${NAMES}(?:_\w+)*\s+[^\s-]`,
    String.raw`authorization:|bearer\s+\S`,
    // Known by how it begins, wherever it stands: of GitHub, GitLab, npm, Stripe, models, Slack, AWS and Google.
    String.raw`\b(?:(?:gh[pousr]|npm)_[a-z\d]{30}|github_pat_\w{20}|(?:glpat|sk)-[\w-]{20}|[rs]k_(?:live|test)_\w|xox[a-z]-\w)`,
    String.raw`\b(?:AKIA[A-Z\d]{16}|AIza[\w-]{30}|eyJ[\w-]{10,}\.eyJ)`,
    // As an option of one letter.
    String.raw`\s-p\S|\b(?:sshpass|login)\b.*\s-p\s`,
    // Together with a name, which a pair of numbers is not: curl -u name:word, https://name:word@host
    String.raw`\s(?:-u|--(?:proxy-)?user)[\s=]*["']?(?!\d+:\d+\b)[^\s:]+:\S`,
    String.raw`:\/\/[^\s/@]*:[^\s/@]+@|https?:\/\/[^\s/@]+@`,
  ].join('|'),
  'i',
);

/** What to remember of a line; null when it is not worth it, or not safe. */
export function keptCommand(line: string): string | null {
  if (/^\s|\n/.test(line)) return null;
  const text = line.trim();
  if (text.length < MIN_LENGTH || text.length > MAX_LENGTH || text.endsWith('\\')) return null;
  return TRIVIAL.has(text.split(/\s/, 1)[0]!) || SECRET.test(text) ? null : text;
}

/** How often it is run, where a use counts half after two weeks. */
export const commandScore = ({ count, last }: RememberedCommand, now: number): number =>
  count * 0.5 ** (Math.max(0, now - last) / HALF_LIFE_MS);

/** Pinned ones first, then by use. */
export function topCommands(
  commands: readonly RememberedCommand[],
  now: number,
  limit = CHIPS,
): readonly RememberedCommand[] {
  const ranked = commands.toSorted(
    (one, other) => commandScore(other, now) - commandScore(one, now) || other.last - one.last,
  );
  return [...ranked.filter(({ pinned }) => pinned), ...ranked.filter(({ pinned }) => !pinned)].slice(0, limit);
}

/** Counts one run of a command. */
export function rememberCommand(book: CommandBook, project: string, text: string, now: number): CommandBook {
  const old = book.get(project) ?? [];
  const known = old.some((command) => command.text === text);
  const commands = known
    ? old.map((command) => (command.text === text ? { ...command, count: command.count + 1, last: now } : command))
    : [...old, { text, count: 1, last: now }];
  const kept = commands.length > MAX_KEPT ? topCommands(commands, now, MAX_KEPT) : commands;
  return trimProjects(new Map([...book, [project, kept]]));
}

function trimProjects(book: CommandBook): CommandBook {
  if (book.size <= MAX_PROJECTS) return book;
  const lastUse = (commands: readonly RememberedCommand[]) => Math.max(0, ...commands.map(({ last }) => last));
  const newest = [...book].sort(([, one], [, other]) => lastUse(other) - lastUse(one)).slice(0, MAX_PROJECTS);
  const kept = new Set(newest.map(([project]) => project));
  return new Map([...book].filter(([project]) => kept.has(project)));
}

export function pinCommand(book: CommandBook, project: string, text: string, pinned: boolean): CommandBook {
  return change(book, project, (commands) =>
    commands.map((command) => {
      if (command.text !== text) return command;
      const { pinned: _, ...plain } = command;
      return pinned ? { ...plain, pinned: true } : plain;
    }),
  );
}

export const forgetCommand = (book: CommandBook, project: string, text: string): CommandBook =>
  change(book, project, (commands) => commands.filter((command) => command.text !== text));

function change(
  book: CommandBook,
  project: string,
  how: (commands: readonly RememberedCommand[]) => readonly RememberedCommand[],
): CommandBook {
  const commands = book.get(project);
  if (!commands) return book;
  const next = new Map(book).set(project, how(commands));
  if (!next.get(project)!.length) next.delete(project);
  return next;
}

export function parseBook(text: string | null): CommandBook {
  let stored: unknown;
  try {
    stored = JSON.parse(text ?? 'null');
  } catch {
    stored = null;
  }
  if (!isRecord(stored)) return new Map();
  return new Map(
    Object.entries(stored).flatMap(([project, commands]): [string, RememberedCommand[]][] => {
      const known = Array.isArray(commands) ? commands.flatMap(readCommand) : [];
      return known.length ? [[project, known]] : [];
    }),
  );
}

function readCommand(stored: unknown): RememberedCommand[] {
  if (!isRecord(stored)) return [];
  const { text, count, last, pinned } = stored;
  if (typeof text !== 'string' || typeof count !== 'number' || typeof last !== 'number') return [];
  if (SECRET.test(text)) return [];
  return [{ text, count, last, ...(pinned === true && { pinned }) }];
}

export const packBook = (book: CommandBook): string => JSON.stringify(Object.fromEntries(book));
