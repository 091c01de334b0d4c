/** The menu of the status icon: every agent with what it does, and its question to be answered right there. */
import type { StatusMenuItem } from '../../desktop/status-item.ts';
import type { AgentActivity } from '../../shared/agent-worktrees.ts';
import { agentById } from '../../shared/agents.ts';
import { marked } from '../../shared/marks.ts';
import type { MenuBarAgent, MenuBarAnswer, MenuBarSnapshot } from '../../shared/menu-bar.ts';

const DETAIL_LENGTH = 54;
/** It ends at a blank; a word that is longer is cut, and goes on behind a mark. */
const ROW = /\S.{0,63}(?!\S)|(\S.{0,60})/gu;
const CUT = '[…]';
/** A longer question is read in the window. */
const MOST_ROWS = 20;

export interface MenuActions {
  reveal(terminalId: string): void;
  answer(answer: MenuBarAnswer): void;
  open(): void;
  quit(): void;
}

type Glyphs = Record<AgentActivity, Buffer>;

export function agentsMenu({ agents }: MenuBarSnapshot, actions: MenuActions, glyphs: Glyphs): StatusMenuItem[] {
  const projects = new Set(agents.map(({ project }) => project));
  const groups = [...projects].map((name): StatusMenuItem[] => {
    const members = agents.filter(({ project }) => project === name);
    return [{ label: name }, ...members.map((agent) => agentRow(agent, labelOf(agent, members), actions, glyphs))];
  });
  if (!groups.length) groups.push([{ label: 'No agents running' }]);
  const rest: StatusMenuItem[] = [
    { label: 'Open Tarvik', click: actions.open },
    { label: 'Quit Tarvik', click: actions.quit },
  ];
  return [...groups, rest].flatMap((group, at) => (at ? [{ separator: true } as const, ...group] : group));
}

function labelOf({ worktree, agent }: MenuBarAgent, members: readonly MenuBarAgent[]): string {
  const alone = members.filter((other) => other.worktree === worktree).length === 1;
  return alone ? worktree : `${worktree} · ${agentById(agent)?.name ?? agent}`;
}

function agentRow(agent: MenuBarAgent, label: string, actions: MenuActions, glyphs: Glyphs): StatusMenuItem {
  const { id, state, question } = agent;
  const row = { label: `${label}  –  ${detail(agent)}`, icon: glyphs[state] };
  const reveal = () => actions.reveal(id);
  if (state !== 'asking' || !question) return { ...row, click: reveal };
  const show = { label: 'Show in Tarvik', click: reveal };
  const asked = question.body.flatMap(rowsOf);
  if (question.isCut || asked.length > MOST_ROWS) return { ...row, submenu: [show] };
  const submenu: StatusMenuItem[] = asked.map((label) => ({ label }));
  if (asked.length) submenu.push({ separator: true });
  for (const { index, number, label: choice, takesWords } of question.choices) {
    const [first = '', ...rest] = rowsOf(number === undefined ? choice : `${number}. ${choice}`);
    const answer = () => {
      actions.answer({ terminalId: id, question, index });
      if (takesWords) reveal();
    };
    submenu.push({ label: first, click: answer });
    submenu.push(...rest.map((label) => ({ label })));
  }
  submenu.push({ separator: true }, show);
  return { ...row, submenu };
}

/** A line of a question, whole: desktops cut what is too wide for a menu. */
function rowsOf(line: string): string[] {
  const shown = marked(line.trim()).map(({ text, isMark }) => (isMark ? `[${text}]` : text));
  return Array.from(shown.join('').matchAll(ROW), ([row, cut]) => (cut ? cut + CUT : row));
}

function detail({ state, working, latest, question }: MenuBarAgent): string {
  const asked = question?.body.findLast((line) => line.trim());
  const words = {
    asking: asked ?? 'Asking',
    working: working ?? 'Working',
    idle: latest ?? 'Ready',
    starting: 'Starting',
  };
  return cut(words[state].replace(/\s+/g, ' ').trim(), DETAIL_LENGTH);
}

const cut = (text: string, length: number) => (text.length > length ? `${text.slice(0, length - 1).trimEnd()}…` : text);
