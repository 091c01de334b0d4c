/** What is kept of each shell tab, so that the next launch can start its shell again in the same place. */
import { inside, movedPath } from '../../shared/paths.ts';
import type { Place } from '../../shared/keeper.ts';
import { isRecord, readText } from '../state/storage.ts';

export const SHELLS_KEY = 'tarvik.shells.restore';
const MAX_STORED_SHELLS = 200;
const LINE = /^[^\0-\x1f\x7f]+$/;
const SESSION = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/** What a shell of the last launch still waits for, in this order; a page that is loaded anew goes on from there. */
const STEPS = ['command', 'agent', 'message'] as const;
export type Step = (typeof STEPS)[number];

export type StoredShell = {
  cwd: string;
  /** Where it stood last, if that is another folder than the one of its tab. */
  folder?: string;
  title: string;
  /** The coding agent that ran in it. */
  agent: string | null;
  /** The conversation it was in; null where that is not known, or nothing was said. */
  session: string | null;
  /** What somebody has begun to write to that agent. */
  message?: string;
  /** Names it in every launch, so that a browser whose disk is full loses no word of that. */
  key?: string;
  /** The command of a new agent that has not asked all that it begins with: there is no conversation to go on with yet. */
  starts?: string;
  awaits?: Step;
  /** Its worktree is gone. */
  stray?: true;
};

export const UNSENT = 'tarvik.agents.unsent.';
/** Where what is written to the agent of a shell is kept. */
export const unsentAt = (key: string): Place => `${UNSENT}${key}`;

/** The places of all shells that are stored here. */
export const unsentPlaces = (stored: string | null): Place[] =>
  [...readStoredShells(stored).values()].flatMap(({ key }) => (key ? [unsentAt(key)] : []));

export function isSessionId(value: unknown): value is string {
  return typeof value === 'string' && SESSION.test(value);
}

/** Whether an agent goes on in it by itself. */
export const goesOn = ({ agent, session, starts }: StoredShell): boolean =>
  starts !== undefined || agent === 'claude' || (agent === 'codex' && session !== null);

/** Whether nothing goes on in it: without its worktree it would be one more empty prompt, or idle agent, in the checkout. */
export const isLeftover = async ({ stray, message, agent, session }: StoredShell): Promise<boolean> =>
  stray === true &&
  !message &&
  (session === null || (agent === 'claude' && !(await tarvik.agents.hasConversation(session).catch(() => true))));

/** What was typed for an agent that is to start there. One that goes on with a conversation gets it behind that. */
export const firstWords = ({ starts, message = '' }: StoredShell): string => (starts ? message : '');

/** Its folder, or one that holds it, has another path now. */
export const movedShell = (shell: StoredShell, from: string, to: string): StoredShell => ({
  ...shell,
  cwd: movedPath(shell.cwd, from, to),
  ...(shell.folder && { folder: movedPath(shell.folder, from, to) }),
});

/** Its folder is gone, and it is to start in another one. */
export const takenIn = ({ folder, ...shell }: StoredShell, gone: string, by: string): StoredShell => ({
  ...shell,
  ...(inside(shell.cwd, gone) && { cwd: by, stray: true }),
  ...(folder && !inside(folder, gone) && { folder }),
});

export function readStoredShells(text: string | null): Map<string, StoredShell> {
  const shells = new Map<string, StoredShell>();
  let stored: unknown;
  try {
    stored = JSON.parse(text ?? 'null');
  } catch {
    return shells;
  }
  if (!isRecord(stored)) return shells;
  const textOr = <Other>(value: unknown, other: Other) => (typeof value === 'string' && value ? value : other);
  for (const [id, shell] of Object.entries(stored)) {
    if (shells.size === MAX_STORED_SHELLS) break;
    if (!id || !isRecord(shell) || typeof shell.cwd !== 'string' || !shell.cwd.startsWith('/')) continue;
    const key = textOr(shell.key, null);
    const message = (key && readText(unsentAt(key))) ?? textOr(shell.message, null);
    shells.set(id, {
      cwd: shell.cwd,
      ...(typeof shell.folder === 'string' && shell.folder.startsWith('/') && { folder: shell.folder }),
      title: textOr(shell.title, 'Terminal'),
      agent: textOr(shell.agent, null),
      session: isSessionId(shell.session) ? shell.session : null,
      ...(message && { message }),
      ...(key && { key }),
      ...(typeof shell.starts === 'string' && LINE.test(shell.starts) && { starts: shell.starts }),
      ...(shell.stray === true && { stray: true }),
      ...(STEPS.some((step) => step === shell.awaits) && { awaits: shell.awaits as Step }),
    });
  }
  return shells;
}

/** The text to store: a living shell wins over one that still waits to be started again. */
export function packShells(live: Map<string, StoredShell>, pending: Map<string, StoredShell>): string {
  const shells = new Map([...pending, ...live]);
  const kept = [...shells.keys()].sort().slice(0, MAX_STORED_SHELLS);
  return JSON.stringify(Object.fromEntries(kept.map((id) => [id, shells.get(id)])));
}
