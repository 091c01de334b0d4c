import type { AgentState } from './agent-worktrees.ts';
import { cellsOf } from './character-widths.ts';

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
  /** What the agent runs in the background, also while it rests: "1 shell". It ends with Claude Code, and keeps Codex's conversation. */
  jobs?: string;
};
export type AgentQuestion = {
  body: string[];
  choices: AgentChoice[];
  selected: number;
  /** More is asked than can be read here, or in no menu: nobody can agree to it but on the terminal. */
  isCut?: true;
};
type AgentChoice = {
  index: number;
  number?: number;
  label: string;
  detail: string[];
  /** Words are typed into it. Enter without any gives the whole question back unanswered. */
  takesWords?: true;
};

const POINTER = /^(\s*)[❯›]\s+(\S.*)$/u;
const NUMBERED = /^(\d{1,2})[.)]\s+(.*)$/u;
const SPINNER = /^[·✢✳✶✻✽*]\s+(\S+….*)$/u;
const BULLET = /^[⏺●•]\s+(\S.*)$/u;
/** What Claude Code says of itself, below the last words of a conversation that goes on. */
const OWN_NOTICE = /^Auto mode lets Claude\b/u;
const RESULT = /^\s+⎿\s+(.*)$/u;
/** A choice with a box to tick. */
const TICKED = /^(\s*(?:[❯›]\s+)?)(\d{1,2}[.)]\s+)\[.\]\s/u;
/** What Claude Code writes into such a field while that is empty. */
const EMPTY_FIELD = /^(?:\[.\] )?(?:Type something\.?|Tell Claude what to change)$/u;
/**
 * What agents draw themselves begins at the very edge; a command or a text that they quote never does. So no command can
 * look like the place where a question begins.
 */
const OWN_RULE = /^[─━═▔]{8,}\s*$/u;
const OWN_BOX = /^[╭╰]/u;
const OWN_MESSAGE = /^[⏺●•■✔✗⚠❯›]\s/u;
/** Above and below a command, or the lines of a file, in the middle of a question. */
const OWN_DASHES = /^╌{8,}\s*$/u;
/** Codex asks so at the top of a small shell, and leaves out the end of a long command, not this. */
const CODEX_ASKS = /^ {2}(?:Would you like to |Folder access\s*$)/u;
/** In a low shell Claude Code shows some choices only, with an arrow before one behind which there are more. */
const MORE_CHOICES = /^(\s?)[↑↓](?=\s+\d{1,2}[.)]\s)/u;
/** Where an agent says that not all is in sight: lines, choices, or signs that do not show. */
const LEFT_OUT = [
  MORE_CHOICES,
  /…\s*\+?\d+ lines?\b/u,
  /[↑↓] \d+ more lines?\b/u,
  /(?:^|\s{2})[↑↓]\s*$/u,
  /^\s*option \d+\/\d+ \|/u,
];
/** The same in words, which a narrow shell breaks anywhere. Codex shows the edits that it asks about further up. */
const LEFT_OUT_WORDS = /Would you like to make the following edits\?|cannot be shown in full/u;
/** In a small shell it stands right below the choices. */
const CODEX_FOOTER = /^\s*Press enter to /u;
/** In the last rows of what takes the place of the row to type into. */
const NOTICE_KEYS = /^Enter to .+ · Esc to [a-z]+$/u;
const TOOL_CALL = /Allow the .* MCP server to run tool /u;
const CLAUDE_FOOTER = /^\s*[⏵⏸]|shift\+tab to cycle/u;
/** In the last row, where no quoted text ever stands. */
const CLAUDE_JOBS = /^\s*[⏵⏸].* · (\d+ (?:shells?|background tasks?))(?: · |\s*$)/u;
/** Right above its input row. */
const CODEX_JOBS = /^ {2}(\d+) background (terminals?) running\b/u;
const PROMPT = /^[❯›>]\s/u;
const INTERRUPT = /esc to interrupt/i;
/** Before the terminal's title, while an agent is at work: Codex has no other sign when it writes its answer. */
const TURNING = /^[\u2801-\u28ff]/u;

const FOOTER_ROWS = 3;

export function readAgentScreen(cols: number, lines: readonly string[], title = ''): AgentScreen {
  const rows = lines.map(unbox);
  const found = findQuestion(cols, rows) ?? findNotice(rows);
  const activity = findActivity(rows, found ? found.top : rows.length);
  if (!activity.working && TURNING.test(title)) activity.working = 'Working…';
  const jobs = findJobs(rows);
  if (jobs) activity.jobs = jobs;
  return found ? { ...activity, question: found.question } : activity;
}

function findJobs(rows: readonly string[]): string | undefined {
  const lastOf = (some: readonly string[]) => some.findLast((row) => !blank(row)) ?? '';
  const input = rows.findLastIndex((row) => PROMPT.test(row));
  const [, count, terminals] = CODEX_JOBS.exec(lastOf(rows.slice(0, Math.max(input, 0)))) ?? [];
  return count ? `${count} ${terminals}` : CLAUDE_JOBS.exec(lastOf(rows))?.[1];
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
    if (!header || INTERRUPT.test(header) || OWN_NOTICE.test(header)) continue;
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
export function findQuestion(cols: number, drawn: readonly string[]): { question: AgentQuestion; top: number } | null {
  const lines = drawn.map((line) => line.replace(MORE_CHOICES, '$1 '));
  const at = lines.findLastIndex((line) => POINTER.test(line));
  const [, lead = '', pointed = ''] = POINTER.exec(lines[at] ?? '') ?? [];
  if (!pointed) return null;
  const textAt = lines[at]!.indexOf(pointed, lead.length + 1);
  // What ends a question with boxes to tick has no number, and stands where the boxes do.
  const box = TICKED.exec(
    lines[lines.findLastIndex((line, row) => row <= at && (TICKED.test(line) || blank(line)))] ?? '',
  );
  const boxAt = box ? box[1]!.length + box[2]!.length : -1;
  const column = textAt === boxAt ? box![1]!.length : textAt;
  const numbered = textAt === boxAt || NUMBERED.test(pointed);
  // A pointer at the edge without a number is the row the developer types into.
  if (!lead && !numbered) return null;

  const readRow = (row: number): Row => {
    const line = lines[row]!;
    const pointer = row === at;
    const text = pointer ? pointed.trim() : line.trim();
    const from = pointer ? textAt : indentOf(line);
    if (!numbered) return { choice: from === column, pointer, text };
    const parts = from === column ? NUMBERED.exec(text) : null;
    return parts
      ? { choice: true, pointer, number: Number(parts[1]), text: parts[2]!.trim() }
      : { choice: from === boxAt, pointer, text };
  };
  const inBlock = (row: number) => {
    const line = lines[row];
    return !blank(line) && indentOf(line) >= column && !CODEX_FOOTER.test(line);
  };
  /** Whether the menu goes on behind a row, in either direction. */
  const isGap = (row: number) => numbered && row >= 0 && (blank(lines[row]) || OWN_RULE.test(lines[row]!));

  let top = at;
  // In a small shell a command ends right above the choices, and may look like one more.
  while (readRow(top).number !== 1) {
    if (inBlock(top - 1)) top--;
    else if (isGap(top - 1) && readRow(top).number && inBlock(top - 2)) top -= 2;
    else break;
  }
  let bottom = at;
  for (;;) {
    if (inBlock(bottom + 1)) bottom++;
    else if (isGap(bottom + 1) && inBlock(bottom + 2) && readRow(bottom + 2).choice) bottom += 2;
    else break;
  }
  const under = lines.slice(bottom + 1).filter((line) => !blank(line));
  if (under.length > FOOTER_ROWS || under.some((line) => PROMPT.test(line))) return null;

  const choices: AgentChoice[] = [];
  const selected: number[] = [];
  let previous = '';
  let hasRule = false;
  for (let row = top; row <= bottom; row++) {
    const line = lines[row]!;
    if (isGap(row)) {
      hasRule ||= !blank(line);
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
      const room = cols - cellsOf(previous);
      const full = room <= 0;
      const wrapped = previous !== '' && (full || 1 + cellsOf(text.split(/\s/, 1)[0]!) > room);
      const joint = full ? '' : ' ';
      if (!wrapped) last.detail.push(text);
      else if (last.detail.length) last.detail.push(last.detail.pop()! + joint + text);
      else last.label += joint + text;
    }
    previous = line;
  }
  // A small shell has room for one: whoever took that for a row to type into would choose it with the next Enter.
  const below = lines[bottom + 1] ?? '';
  const isAlone = choices.length === 1 && (CODEX_FOOTER.test(below) || (lead !== '' && !OWN_BOX.test(below)));
  if ((choices.length < 2 && !isAlone) || selected.length !== 1) return null;
  for (const choice of choices) if (EMPTY_FIELD.test(choice.label)) choice.takesWords = true;
  // The last choice stands below a rule, and stays in sight whatever is left out above it.
  const numbers = choices.flatMap(({ number }) => number ?? []);
  const skips = numbered && numbers.some((number, index) => number !== index + 1);
  if (skips && !(hasRule && numbers.every((number, index) => !index || number > numbers[index - 1]!))) return null;

  const start = beginningAbove(lines, top);
  const asked = lines.slice(start ?? 0, top).filter((line) => !blank(line) && !OWN_DASHES.test(line));
  const margin = Math.min(...asked.map(indentOf));
  const body = asked.map((line) => line.slice(margin).trimEnd());
  const isCut = isAlone || skips || start === null || leavesOut(drawn.slice(start), choices);
  return { question: { body, choices, selected: selected[0]!, ...(isCut && { isCut }) }, top: start ?? 0 };
}

/** What is answered with one key, and has no menu: only on the terminal one sees what each key does. */
function findNotice(lines: readonly string[]): { question: AgentQuestion; top: number } | null {
  const end = lines.findLastIndex((line) => !blank(line));
  const keys = lines.findLastIndex((line, at) => at < end && blank(line)) + 1;
  if (!NOTICE_KEYS.test(lines.slice(keys).join(' ').replace(/\s+/g, ' ').trim())) return null;
  const top = beginningAbove(lines, keys) ?? 0;
  const body = lines.slice(top, keys).flatMap((line) => (blank(line) ? [] : line.trim()));
  return { question: { body, choices: [], selected: 0, isCut: true }, top };
}

/** The row in which a question begins; null: that is out of sight. */
function beginningAbove(lines: readonly string[], choices: number): number | null {
  const above = lines.slice(0, choices);
  const edge = above.findLastIndex((line) => [OWN_RULE, OWN_BOX, OWN_MESSAGE].some((own) => own.test(line)));
  if (edge < 0) {
    const first = above.findIndex((line) => !blank(line));
    return CODEX_ASKS.test(lines[first] ?? '') ? first : null;
  }
  let start = edge + 1;
  // What stands right below a message belongs to that.
  if (OWN_MESSAGE.test(lines[edge]!)) while (start < choices && !blank(lines[start])) start++;
  return start;
}

/** Codex cuts its choices, too, where the shell is small: each ends with its key, the last with Escape. */
function leavesOut(lines: readonly string[], choices: readonly AgentChoice[]): boolean {
  if (choices[0]!.label.endsWith(' (y)') && !choices.at(-1)!.label.endsWith(' (esc)')) return true;
  const words = lines.map((line) => line.trim()).join(' ');
  const isToolCall = TOOL_CALL.test(words);
  const saysSo = (line: string) => LEFT_OUT.some((sign) => sign.test(line)) || (isToolCall && /\.\.\.\s*$/.test(line));
  return LEFT_OUT_WORDS.test(words) || lines.some(saysSo);
}
