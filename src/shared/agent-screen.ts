import type { AgentState } from './agent-worktrees.ts';

/**
 * Reads what a coding agent shows on its terminal: what it is doing, its latest message, and the
 * multiple-choice question it asks. All columns and lengths count UTF-16 units of a row's text.
 */
export type AgentScreen = {
  /** The line that says what the agent is busy with. */
  working?: string;
  /** The newest message above the question, and the first line of its result. */
  latest?: string;
  result?: string;
  question?: AgentQuestion;
};
export type AgentQuestion = {
  body: string[];
  choices: AgentChoice[];
  selected: number;
  /** More of what is asked stands above the body, on the terminal alone. */
  isCut?: true;
};
type AgentChoice = { index: number; number?: number; label: string; detail: string[] };

const POINTER = /^(\s*)[❯›]\s+(\S.*)$/u;
const NUMBERED = /^(\d{1,2})[.)]\s+(.*)$/u;
const SPINNER = /^[·✢✳✶✻✽*]\s+(\S+….*)$/u;
const BULLET = /^[⏺●•]\s+(\S.*)$/u;
const RESULT = /^\s+⎿\s+(.*)$/u;
const RULE = /^\s*[─━═]{8,}\s*$/u;
/** Above and below a command, or the lines of a file, in the middle of a question. */
const DASHES = /^╌{8,}\s*$/u;
const BOX_TOP = /^\s*╭/u;
const CLAUDE_FOOTER = /^\s*[⏵⏸]|shift\+tab to cycle/u;
const PROMPT = /^[❯›>]\s/u;
const INTERRUPT = /esc to interrupt/i;

const FOOTER_ROWS = 3;
const BODY_ROWS = 20;

export function readAgentScreen(cols: number, lines: readonly string[]): AgentScreen {
  const rows = lines.map(unbox);
  const found = findQuestion(cols, rows);
  const activity = findActivity(rows, found ? found.top : rows.length);
  return found ? { ...activity, question: found.question } : activity;
}

/** What is said of an agent elsewhere; one whose screen was not read yet is starting. */
export function agentState(agent: string, screen?: AgentScreen): AgentState {
  if (!screen) return { agent, state: 'starting' };
  const { question, working, latest } = screen;
  if (question) {
    const choices = question.choices.map(({ label }) => label).join(' / ');
    return { agent, state: 'asking', question: [...question.body, `(${choices})`].join(' ').trim() };
  }
  return { agent, ...(working ? { state: 'working', working } : { state: 'idle' }), ...(latest && { latest }) };
}

/** Whether a question is still the one that somebody read, wherever its pointer is now. */
export function sameQuestion(one: AgentQuestion, other: AgentQuestion): boolean {
  const words = ({ body, choices }: AgentQuestion) => JSON.stringify([body, choices.map(({ label }) => label)]);
  return words(one) === words(other);
}

/** A row without the sides of the box it stands in; every character keeps its column. */
export const unbox = (row: string) => row.replace(/^(\s*)[│┃]/u, '$1 ').replace(/[│┃]\s*$/u, '');
const indentOf = (row: string) => row.length - row.trimStart().length;
export const blank = (row: string | undefined): row is undefined | '' => !row?.trim();

/** Looks upward from the row above `end`; the walk ends at the newest message. */
function findActivity(lines: readonly string[], end: number): AgentScreen {
  const found: AgentScreen = {};
  let interruptible = '';
  for (let at = end - 1; at >= 0; at--) {
    const line = lines[at] ?? '';
    const below = RESULT.exec(lines[at + 1] ?? '');
    if (!found.working) {
      const spinner = SPINNER.exec(line)?.[1]?.trim();
      if (spinner) {
        found.working = spinner;
        continue;
      }
      if (INTERRUPT.test(line)) {
        interruptible ||= CLAUDE_FOOTER.test(line) ? 'Working…' : withoutHint(line);
        continue;
      }
    }
    const header = BULLET.exec(line)?.[1] ?? (below && indentOf(line) === 2 ? line.trim() : '');
    if (!header || INTERRUPT.test(header)) continue;
    found.latest = header;
    const result = below?.[1]?.trim();
    if (result) found.result = result;
    break;
  }
  if (!found.working && interruptible) found.working = interruptible;
  return found;
}

const withoutHint = (line: string) =>
  line
    .replace(/^[^A-Za-z0-9_(]+/, '')
    .replace(/\s*[•·(]?\s*esc to interrupt\)?/iu, '')
    .trim();

type Row = { choice: boolean; pointer: boolean; number?: number; text: string };

/** The menu at the bottom of the screen with the lines that ask, and the topmost row that belongs to it. */
export function findQuestion(cols: number, lines: readonly string[]): { question: AgentQuestion; top: number } | null {
  const at = lines.findLastIndex((line) => POINTER.test(line));
  const [, lead = '', pointed = ''] = POINTER.exec(lines[at] ?? '') ?? [];
  if (!pointed) return null;
  const column = lines[at]!.indexOf(pointed, lead.length + 1);
  const numbered = NUMBERED.test(pointed);
  // A pointer at the edge without a number is the row the developer types into.
  if (!lead && !numbered) return null;

  const readRow = (row: number): Row => {
    const line = lines[row]!;
    const pointer = row === at;
    const text = pointer ? pointed.trim() : line.trim();
    const inPlace = pointer || indentOf(line) === column;
    if (!numbered) return { choice: inPlace, pointer, text };
    const parts = inPlace ? NUMBERED.exec(text) : null;
    return parts
      ? { choice: true, pointer, number: Number(parts[1]), text: parts[2]!.trim() }
      : { choice: false, pointer, text };
  };
  const inBlock = (row: number) => !blank(lines[row]) && indentOf(lines[row]!) >= column;

  let top = at;
  while (inBlock(top - 1)) top--;
  let bottom = at;
  for (;;) {
    if (inBlock(bottom + 1)) bottom++;
    else if (numbered && blank(lines[bottom + 1]) && bottom + 2 < lines.length && !blank(lines[bottom + 2])) {
      if (indentOf(lines[bottom + 2]!) !== column || !readRow(bottom + 2).choice) break;
      bottom += 2;
    } else break;
  }
  const under = lines.slice(bottom + 1).filter((line) => !blank(line));
  if (under.length > FOOTER_ROWS || under.some((line) => PROMPT.test(line))) return null;

  const choices: AgentChoice[] = [];
  const selected: number[] = [];
  let previous = '';
  for (let row = top; row <= bottom; row++) {
    const line = lines[row]!;
    if (blank(line)) {
      previous = '';
      continue;
    }
    const { choice, pointer, number, text } = readRow(row);
    const last = choices.at(-1);
    if (choice) {
      if (pointer) selected.push(choices.length);
      choices.push({ index: choices.length, ...(number === undefined ? {} : { number }), label: text, detail: [] });
    } else if (!last) {
      top = row + 1;
    } else {
      // The agent broke a long line here when the row above is full, or had no room for this row's first word.
      const full = previous.length >= cols;
      const wrapped = previous !== '' && (full || previous.length + 1 + text.split(/\s/, 1)[0]!.length > cols);
      const joint = full ? '' : ' ';
      if (!wrapped) last.detail.push(text);
      else if (last.detail.length) last.detail.push(last.detail.pop()! + joint + text);
      else last.label += joint + text;
    }
    previous = line;
  }
  if (choices.length < 2 || selected.length !== 1) return null;
  if (numbered && choices.some((choice) => choice.number !== choice.index + 1)) return null;

  const { body, start, isCut } = readBody(lines, top);
  return { question: { body, choices, selected: selected[0]!, ...(isCut && { isCut }) }, top: start };
}

/** The lines that ask, above the choices: up to a rule, a box, a message or a gap, none of which ends a command. */
function readBody(lines: readonly string[], top: number): { body: string[]; start: number; isCut: boolean } {
  const body: string[] = [];
  let start = top;
  let gap = 0;
  let left = BODY_ROWS;
  let isCommand = false;
  for (let row = top - 1; row >= 0; row--) {
    const line = lines[row]!;
    if (DASHES.test(line)) {
      isCommand = !isCommand;
      gap = 0;
      start = row;
    } else if (!isCommand && (isEdge(line) || left-- === 0)) break;
    else if (!blank(line)) {
      gap = 0;
      start = row;
      body.unshift(line);
    } else if (!isCommand && ++gap >= 2 && body.length) break;
  }
  const margin = Math.min(...body.map(indentOf));
  // What is too long for the screen, or has more than one empty line, goes on above.
  const above = lines.slice(0, start).findLast((line) => !blank(line));
  const isCut = isCommand || (above !== undefined && !isEdge(above));
  return { body: body.map((line) => line.slice(margin).trimEnd()), start, isCut };
}

/** A rule, the top of a box or a message: what is asked begins below it. */
const isEdge = (line: string) => RULE.test(line) || BOX_TOP.test(line) || BULLET.test(line);
