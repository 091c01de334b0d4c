/** The steps of an agent in words: what it does, or did, and to what. */
import { counted } from '../../shared/words.ts';
import type { IconName } from '../components/icons.ts';
import type { EditLine } from '../components/quotes.ts';
import type { ToolStep } from './thread.ts';

type Noun = 'read' | 'edit' | 'delete' | 'command' | 'search' | 'web' | 'task' | 'other';
type Input = Record<string, unknown>;

/** Of each tool: its word while it runs, its word afterwards, and what it counts as. */
const VERBS = new Map<string, [running: string, finished: string, noun: Noun]>([
  ['Read', ['Reading', 'Read', 'read']],
  ['Write', ['Writing', 'Wrote', 'edit']],
  ['Edit', ['Editing', 'Edited', 'edit']],
  ['MultiEdit', ['Editing', 'Edited', 'edit']],
  ['NotebookEdit', ['Editing', 'Edited', 'edit']],
  ['Delete', ['Deleting', 'Deleted', 'delete']],
  ['Bash', ['Running', 'Ran', 'command']],
  ['Grep', ['Searching for', 'Searched for', 'search']],
  ['Glob', ['Finding', 'Found', 'search']],
  ['WebSearch', ['Searching the web for', 'Searched the web for', 'web']],
  ['WebFetch', ['Reading', 'Read', 'web']],
  ['Task', ['Running a task:', 'Ran a task:', 'task']],
  ['Agent', ['Running a task:', 'Ran a task:', 'task']],
  ['TodoWrite', ['Updating the plan', 'Updated the plan', 'other']],
  ['TaskCreate', ['Updating the plan', 'Updated the plan', 'other']],
  ['TaskUpdate', ['Updating the plan', 'Updated the plan', 'other']],
]);

const NOUNS: Record<Noun, { did: string; one: string; many: string; icon: IconName }> = {
  read: { did: 'Read', one: 'file', many: 'files', icon: 'tool-read' },
  edit: { did: 'Edited', one: 'file', many: 'files', icon: 'tool-edit' },
  delete: { did: 'Deleted', one: 'file', many: 'files', icon: 'tool-edit' },
  command: { did: 'Ran', one: 'command', many: 'commands', icon: 'terminal' },
  search: { did: 'Searched', one: 'time', many: 'times', icon: 'search' },
  web: { did: 'Looked up', one: 'page', many: 'pages', icon: 'tool-web' },
  task: { did: 'Ran', one: 'task', many: 'tasks', icon: 'tool-other' },
  other: { did: 'Used', one: 'tool', many: 'tools', icon: 'tool-other' },
};

/** Whatever an agent sends, a field that is no text reads as an empty one. */
export const textIn = (input: Input, field: string): string => {
  const value = input[field];
  return typeof value === 'string' ? value : '';
};

export const baseName = (path: string): string => path.split('/').findLast((part) => part !== '') ?? path;

function firstLine(text: string, most = 80): string {
  const line = text.split('\n', 1)[0]!.trim();
  return line.length > most ? `${line.slice(0, most - 1)}…` : line;
}

/** The first line of Markdown that says something, as plain words. */
export function plainLine(markdown: string): string {
  const line = markdown.split('\n').find((line) => /^(?!\s*(?:$|```|~~~))/.test(line)) ?? '';
  return line
    .trim()
    .replace(/^(?:#+|[-*>]|\d+\.) +/, '')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/[*_`~]/g, '')
    .slice(0, 120);
}

export const shortUrl = (url: string): string => url.replace(/^https?:\/\//, '').replace(/\/$/, '');

/** "mcp__github__create_issue" is "create issue". */
export function plainName(name: string): string {
  const parts = name.split('__');
  return (parts.length >= 3 ? parts.slice(2).join('__') : name)
    .replace(/[_-]+/g, ' ')
    .replace(/([a-z])(?=[A-Z])/g, '$1 ')
    .trim();
}

const upper = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);
const lower = (text: string): string => text.charAt(0).toLowerCase() + text.slice(1);

function targetOf(name: string, input: Input): { target: string; code: boolean } {
  const words = (target: string, code = false) => ({ target, code });
  switch (name) {
    case 'Read':
    case 'Write':
    case 'Edit':
    case 'MultiEdit':
    case 'Delete':
      return words(baseName(textIn(input, 'file_path')));
    case 'NotebookEdit':
      return words(baseName(textIn(input, 'notebook_path')));
    case 'Bash':
      return words(firstLine(textIn(input, 'command')), true);
    case 'Grep':
    case 'Glob':
      return words(firstLine(textIn(input, 'pattern'), 60), true);
    case 'WebSearch':
      return words(firstLine(textIn(input, 'query'), 60));
    case 'WebFetch':
      return words(firstLine(shortUrl(textIn(input, 'url')), 60));
    case 'Task':
    case 'Agent':
      return words(firstLine(textIn(input, 'description'), 60));
    default:
      return words('');
  }
}

interface StepLine {
  verb: string;
  target: string;
  /** The target is code, or a pattern. */
  code: boolean;
  icon: IconName;
}

export function stepLine({ name, input, state }: Pick<ToolStep, 'name' | 'input' | 'state'>): StepLine {
  const words = VERBS.get(name);
  if (!words) return { verb: upper(plainName(name)), target: '', code: false, icon: NOUNS.other.icon };
  const [running, finished, noun] = words;
  const isOver = state === 'done' || state === 'failed';
  return { verb: isOver ? finished : running, ...targetOf(name, input), icon: NOUNS[noun].icon };
}

/** Several steps in one line: "Read 2 files, edited 1 file, 1 step failed". */
export function summaryOf(steps: readonly Pick<ToolStep, 'name' | 'state'>[]): string {
  const counts = new Map<Noun, number>();
  const undone = { failed: 0, declined: 0, stopped: 0 };
  for (const { name, state } of steps) {
    const noun = VERBS.get(name)?.[2] ?? 'other';
    if (state === 'done' || state === 'running') counts.set(noun, (counts.get(noun) ?? 0) + 1);
    else undone[state] += 1;
  }
  const phrases = [...counts].map(([noun, count]) => {
    const { did, one, many } = NOUNS[noun];
    return noun === 'search' && count === 1 ? did : `${did} ${count} ${count === 1 ? one : many}`;
  });
  for (const [state, count] of Object.entries(undone)) {
    if (count > 0) phrases.push(`${counted(count, 'step')} ${state}`);
  }
  return phrases.map((phrase, index) => (index === 0 ? upper(phrase) : lower(phrase))).join(', ');
}

/** What an edit takes away and adds. */
export function editLines(tool: string, input: Input, most = 80): EditLine[] {
  return linesOfEdit(tool, input).slice(0, most);
}

function linesOfEdit(tool: string, input: Input): EditLine[] {
  const { diff, edits } = input;
  if (tool === 'Edit' && typeof diff === 'string') return changedLines(diff);
  if (tool === 'Delete') return signed('-', textIn(input, 'content').replace(/\n$/, ''));
  const pairs = tool === 'Edit' ? [input] : tool === 'MultiEdit' && Array.isArray(edits) ? edits : [];
  return pairs.flatMap((pair: unknown) => {
    const edit = (typeof pair === 'object' && pair !== null ? pair : {}) as Input;
    return [...signed('-', textIn(edit, 'old_string')), ...signed('+', textIn(edit, 'new_string'))];
  });
}

const signed = (sign: EditLine['sign'], text: string): EditLine[] =>
  text === '' ? [] : text.split('\n').map((line) => ({ sign, text: line }));

/**
 * Each part of a diff says how long it is. Only so can a removed "-- note" be told from the name of a file, and what
 * stands behind the last part from a line of it.
 */
function changedLines(diff: string): EditLine[] {
  const changed: EditLine[] = [];
  let [old, fresh] = [0, 0];
  for (const line of diff.split('\n')) {
    const part = old + fresh > 0 ? null : /^@@ -\d+(?:,(\d+))? \+\d+(?:,(\d+))? @@/.exec(line);
    if (part) [old, fresh] = [Number(part[1] ?? 1), Number(part[2] ?? 1)];
    else if (old + fresh > 0 && !line.startsWith('\\')) {
      const sign = line[0];
      if (sign !== '+') old -= 1;
      if (sign !== '-') fresh -= 1;
      if (sign === '+' || sign === '-') changed.push({ sign, text: line.slice(1) });
    }
  }
  return changed;
}

/** The whole text of a new file. */
export const writtenText = (tool: string, input: Input): string | null =>
  tool === 'Write' && typeof input['content'] === 'string' ? input['content'] : null;
