/** What an agent asks leave for: in one line, and all that a yes lets happen. */
import type { SkillFile } from '../../shared/chats.ts';
import { type CodeQuote, quotesOf } from '../components/quotes.ts';
import { choiceQuestions, recordsIn } from './questions.ts';
import { baseName, editLines, plainName, shortUrl, textIn, writtenText } from './steps.ts';
import type { PermissionRequest } from './thread.ts';

type Asked = Pick<PermissionRequest, 'tool' | 'input' | 'places' | 'skill'>;
type Input = Record<string, unknown>;

interface Change {
  tool: string;
  path: string;
  input: Input;
}

/** Of a chat that asks, for whoever does not see it. */
export function askedIn(asked: Asked): string {
  return (asked.tool === 'AskUserQuestion' && choiceQuestions(asked.input)[0]?.question) || questionLine(asked);
}

export function questionLine({ tool, input, places }: Asked): string {
  const changes = changesIn(tool, input);
  const [verb, ...others] = new Set(changes.map((change) => verbOf(change, places)));
  if (changes.length > 1) return `${others.length > 0 ? 'Change' : verb} ${changes.length} files?`;
  // Codex may ask before it has said what it is about.
  if (changes[0]) return `${verb} ${baseName(changes[0].path) || 'files'}?`;
  switch (tool) {
    case 'Bash':
      return 'Run this command?';
    case 'WebFetch':
      return `Open ${shortUrl(textIn(input, 'url'))}?`;
    case 'WebSearch':
      return 'Search the web?';
    case 'ExitPlanMode':
      return 'Ready to start?';
    default:
      return `Use ${plainName(tool)}?`;
  }
}

/** What only says why is left out, and so is a plan, which is no code. */
export function quotesIn({ tool, input, places, skill }: Asked): CodeQuote[] {
  const changes = changesIn(tool, input);
  if (changes.length > 0) {
    const quotes = changes.flatMap((change) => quotesOfChange(change, places, changes.length > 1));
    return Array.isArray(input['changes']) ? [...quotes, ...unusual(input, ['changes'])] : quotes;
  }
  if (tool === 'Bash')
    return [{ text: textIn(input, 'command'), file: '.sh' }, ...unusual(input, ['command', 'description', 'timeout'])];
  if (tool === 'ExitPlanMode') return unusual(input, typeof input['plan'] === 'string' ? ['plan', 'planFilePath'] : []);
  if (tool === 'Skill') return [...quotesOf(input), ...quotesOfSkill(skill ?? [])];
  const [, server, ...names] = tool.split('__');
  return [...(server && names.length > 0 ? [{ label: 'MCP server', name: server }] : []), ...quotesOf(input)];
}

const quotesOfSkill = (files: SkillFile[]): CodeQuote[] =>
  files.length > 0
    ? files.map(({ path, text }) => ({ label: 'It runs and allows commands by', name: path, text }))
    : [{ label: 'What it says cannot be shown. It may run and allow commands.' }];

/** The files that are to be written. Codex asks once for all of them. */
function changesIn(tool: string, input: Input): Change[] {
  if (!writesFiles(tool)) return [];
  const several = recordsIn(input['changes']).map((change) => ({ tool: textIn(change, 'tool'), input: change }));
  return (several.length > 0 ? several : [{ tool, input }]).map((change) => ({
    ...change,
    path: textIn(change.input, 'file_path') || textIn(change.input, 'notebook_path'),
  }));
}

/** Tools that write files, and what of their input has a form of its own here. */
const SHOWN: Record<string, string[]> = {
  Write: ['file_path', 'content'],
  Edit: ['file_path', 'old_string', 'new_string', 'diff', 'move_path'],
  MultiEdit: ['file_path', 'edits'],
  NotebookEdit: ['notebook_path'],
  Delete: ['file_path', 'content'],
};

/** Below these one may agree to all further ones: what else an agent asks for says nothing of files. */
export const writesFiles = (tool: string): boolean => Object.hasOwn(SHOWN, tool);

function verbOf({ tool, path, input }: Change, places: Asked['places']): string {
  if (tool === 'Write') return placeAt(path, places)?.isTaken ? 'Replace' : 'Create';
  if (tool === 'Delete') return 'Delete';
  return textIn(input, 'move_path') ? 'Edit and move' : 'Edit';
}

const placeAt = (path: string, places: Asked['places']) => places.find((place) => place.path === path);

function quotesOfChange(change: Change, places: Asked['places'], isOneOfMany: boolean): CodeQuote[] {
  const { tool, path, input } = change;
  const label = isOneOfMany ? { label: verbOf(change, places) } : {};
  const lines = editLines(tool, input, Infinity);
  const moved = textIn(input, 'move_path');
  // Nobody knows in which form the next Codex tells it.
  const text = writtenText(tool, input) ?? (moved ? undefined : textIn(input, 'diff') || undefined);
  const leads = (from: string): CodeQuote[] => {
    const end = placeAt(from, places)?.leadsTo;
    return end ? [{ label: 'A link leads from there to', name: end }] : [];
  };
  const isTaken = placeAt(moved, places)?.isTaken;
  return [
    path
      ? { ...label, name: path, ...(lines.length > 0 ? { lines } : text !== undefined && { text }) }
      : { label: 'The agent has not said which files it changes, nor how.' },
    ...leads(path),
    ...(moved
      ? [{ label: isTaken ? 'Moves, and replaces the file at' : 'Moves to', name: moved }, ...leads(moved)]
      : []),
    ...unusual(input, ['tool', ...(SHOWN[tool] ?? [])]),
  ];
}

/** Of a tool that is known, what else it was told, and is not as ever. */
const unusual = (input: Input, shown: string[]): CodeQuote[] =>
  quotesOf(
    Object.fromEntries(
      Object.entries(input).filter(([name, value]) => !shown.includes(name) && value !== false && value !== null),
    ),
  );
