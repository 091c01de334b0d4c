/** What the two bars over each checkout's log last held, kept between launches. */
import { isRecord, readJson, writeText } from '../state/storage.ts';

export interface LogTools {
  finding: boolean;
  find: { query: string; matchCase: boolean; wholeWord: boolean; regex: boolean };
  filtering: boolean;
  filter: string;
}

const KEY = 'tarvik.ledgra.tools';
const MAX_ENTRIES = 50;
const LONGEST_TEXT = 1_000;

const textOf = (value: unknown) => (typeof value === 'string' ? value.slice(0, LONGEST_TEXT) : '');

function readEntry(value: unknown): LogTools {
  const entry = isRecord(value) ? value : {};
  const find = isRecord(entry.find) ? entry.find : {};
  return {
    finding: entry.finding === true,
    find: {
      query: textOf(find.query),
      matchCase: find.matchCase === true,
      wholeWord: find.wholeWord === true,
      regex: find.regex === true,
    },
    filtering: entry.filtering === true,
    filter: textOf(entry.filter),
  };
}

/** The newest entries come last; setting one moves it there. */
function withEntry(entries: ReadonlyMap<string, LogTools>, key: string, entry: LogTools): Map<string, LogTools> {
  const others = [...entries].filter(([other]) => other !== key);
  return new Map([...others, [key, entry] as const].slice(-MAX_ENTRIES));
}

export function parseLogTools(stored: unknown): Map<string, LogTools> {
  const items = Array.isArray(stored) ? stored : [];
  return items.reduce<Map<string, LogTools>>(
    (entries, item) =>
      Array.isArray(item) && typeof item[0] === 'string' ? withEntry(entries, item[0], readEntry(item[1])) : entries,
    new Map(),
  );
}

export class LogToolsStore {
  #entries = $state.raw(parseLogTools(readJson(KEY)));

  /** The bars of one checkout, by its root. */
  of(key: string): LogTools {
    return this.#entries.get(key) ?? readEntry(null);
  }

  set(key: string, change: Partial<Omit<LogTools, 'find'>> & { find?: Partial<LogTools['find']> }): void {
    const before = this.of(key);
    const entry = { ...before, ...change, find: { ...before.find, ...change.find } };
    this.#entries = withEntry(this.#entries, key, entry);
    writeText(KEY, JSON.stringify([...this.#entries]));
  }
}

export const logTools = new LogToolsStore();
