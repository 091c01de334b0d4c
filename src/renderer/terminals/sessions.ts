/**
 * The page's terminals, one for each shell that is on screen or was a moment ago. A shell hidden for longer has
 * none: the terminal host keeps its screen, and showing it again begins with that.
 */
import { agentAwaitsInput } from '../../shared/agent-input.ts';
import { readAgentScreen } from '../../shared/agent-screen.ts';
import type { SearchDirection } from '../components/FindFields.svelte';
import type { SearchOptions } from '../components/MatchToggles.svelte';
import type { MentionHooks } from './mention-links.ts';
import { clearSearch, NO_MATCHES, onFound, searchIn, type SearchResult } from './search.ts';
import { ShellTerminal, type ShellHooks } from './shell-terminal.ts';
import { onTerminalTheme, terminalColors } from './theme.ts';
import { REPORT } from './typed-lines.ts';
import { Unsent } from './unsent.ts';

const KEEP_MS = 15_000;
const KEEP_LIVE = 4;
/** What a hidden terminal may still parse before it is given up. */
const RESTING_BUDGET = 200_000;

type SessionHooks = Omit<ShellHooks, 'find' | 'keepEarly' | 'mentions' | 'onKeys'> & {
  /** Somebody typed into a shell. */
  onTyped(id: string): void;
  mentions: MentionHooks | null;
  /** The shell's process has ended; -1: with its host. */
  onExit(id: string, code: number): void;
  /** A shell printed so many characters, on screen or not. */
  onOutput(id: string, characters: number): void;
};

let hooks: SessionHooks = {
  onExit: () => {},
  onOutput: () => {},
  agentIn: () => false,
  onPictureLink: () => {},
  onFileLink: () => {},
  onTyping: () => {},
  onTyped: () => {},
  onCommand: () => {},
  mentions: null,
};

const sessions = new Map<string, ShellTerminal>();
/** Hidden terminals, the longest hidden first. */
const resting = new Map<string, { timer: ReturnType<typeof setTimeout>; characters: number }>();
const finders = new Map<string, () => void>();
let listening = false;

/** The store says what is to happen; until then nothing does. */
export function setSessionHooks(next: Partial<SessionHooks>): void {
  hooks = { ...hooks, ...next };
  // Also of a shell that is never shown the end must be heard.
  listen();
}

/** Shows a shell in a container; answers how to take it out again. */
export function mountTerminal(id: string, container: HTMLElement): () => void {
  let session = sessions.get(id);
  if (!session) {
    session = new ShellTerminal(id, shellHooks, container);
    sessions.set(id, session);
    tarvik.terminal.attach(id);
  }
  wake(id);
  session.place.show(container);
  return () => {
    session.place.hide(container);
    if (!session.place.seen && sessions.get(id) === session) rest(id);
  };
}

export function focusTerminal(id: string): void {
  const session = sessions.get(id);
  if (session?.place.seen) session.terminal.focus();
}

/** For a shell that has ended or is being closed. */
export function disposeTerminal(id: string): void {
  const session = sessions.get(id);
  sessions.delete(id);
  early.delete(id);
  unsent.delete(id);
  wake(id);
  session?.dispose();
}

/** Registers how a shell's view opens its find bar. */
export function onTerminalFind(id: string, open: () => void): () => void {
  finders.set(id, open);
  return () => {
    if (finders.get(id) === open) finders.delete(id);
  };
}

export function searchTerminal(
  id: string,
  query: string,
  direction: SearchDirection,
  options: SearchOptions,
): SearchResult {
  const session = sessions.get(id);
  return session ? searchIn(session, query, direction, options) : NO_MATCHES;
}

export function onTerminalFound(id: string, hear: (found: SearchResult) => void): () => void {
  const session = sessions.get(id);
  return session ? onFound(session, hear) : () => {};
}

export function clearTerminalSearch(id: string): void {
  const session = sessions.get(id);
  if (session) clearSearch(session);
}

export const findInTerminal = (id: string) => finders.get(id)?.();
export const shellTerminal = (id: string) => sessions.get(id);

/** Also of a shell whose terminal was given up since. */
const unsent = new Map<string, Unsent>();

export function unsentIn(id: string): Unsent {
  const known = unsent.get(id) ?? new Unsent();
  unsent.set(id, known);
  return known;
}

/** A person has typed into a shell, or pasted. */
export function noteKeys(id: string, data: string): void {
  unsentIn(id).typed(data);
  hooks.onTyped(id);
}

export function terminalSelection(id: string): string {
  return sessions.get(id)?.terminal.getSelection() ?? '';
}

/** An agent is on its way for so long, and then gets ready for so long; the shell takes no key meanwhile. */
const COMING_MS = 3_000;
const READY_MS = 8_000;
const LOOK_MS = 100;

/** From the end of the line: some shells erase only what stands before the cursor. */
const ERASE_LINE = '\x05\x15';

/**
 * Types a text at a shell's prompt; with `run` it takes the place of what stands there and is run. False: a program
 * runs in the shell, and got nothing.
 */
export async function typeAtPrompt(id: string, text: string, run: boolean): Promise<boolean> {
  const isAtPrompt = await tarvik.terminal.writeToReader(id, run ? `${ERASE_LINE}${text}\r` : '', '');
  const session = sessions.get(id);
  if (isAtPrompt && run) session?.typed.reset();
  else if (isAtPrompt && session) session.type(text);
  else if (isAtPrompt) tarvik.terminal.write(id, text);
  focusTerminal(id);
  return isAtPrompt;
}

/** By shell that waits for a command: what somebody has typed there meanwhile, for the program that it starts. */
const early = new Map<string, string>();

/** A command is to be typed into a new shell: until then no key reaches that, for the two would be one line. */
export function awaitCommand(id: string, typed: string): void {
  early.set(id, typed.replace(/[\r\n]+/g, ' '));
}

/** Runs the command that a new shell was opened for, and hands its agent what was typed for that. */
export function runInNewShell(id: string, command: string): void {
  tarvik.terminal.write(id, `${command}\r`);
  void handEarly(id);
}

/** Not to a question, which an agent may begin with: a letter can answer what nobody has read. */
export async function handEarly(id: string): Promise<void> {
  const begun = performance.now();
  while (early.get(id)) {
    const rows = await tarvik.terminal.activity().catch(() => []);
    const reads = rows.some((row) => row.id === id && row.agentReads);
    const { cols, lines } = await tarvik.terminal.screen(id);
    if (reads && readAgentScreen(cols, lines).question) early.delete(id);
    if (reads && agentAwaitsInput(cols, lines)) break;
    if (performance.now() - begun > (reads ? READY_MS : COMING_MS)) break;
    await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
  }
  noCommandComes(id);
}

/** What was typed stands where the shell is now. Enter is left to whoever typed it. */
export function noCommandComes(id: string): void {
  const text = early.get(id)?.trimEnd();
  early.delete(id);
  if (!text) return;
  unsentIn(id).typed(text);
  tarvik.terminal.write(id, text);
}

function keepEarly(id: string, data: string): boolean {
  const text = early.get(id);
  if (text === undefined || REPORT.test(data)) return false;
  const keys = data.replace(/\x1b\[20[01]~/g, '').replace(/\x1b?[\r\n]+/g, ' ');
  if (keys === '\x7f') early.set(id, text.slice(0, -1));
  else if (!/^[\0-\x1f]/.test(keys)) early.set(id, text + keys);
  return true;
}

/** A command of the Edit menu for the shell that has the keyboard; false when there is none or nothing to do. */
export function editFocusedTerminal(command: string): boolean {
  const session = [...sessions.values()].find(({ place }) => place.focused);
  return session?.edit(command) ?? false;
}

const shellHooks: ShellHooks = {
  agentIn: (id) => hooks.agentIn(id),
  onPictureLink: (link) => hooks.onPictureLink(link),
  onFileLink: (path) => hooks.onFileLink(path),
  onTyping: () => hooks.onTyping(),
  onKeys: noteKeys,
  onCommand: (id, line) => hooks.onCommand(id, line),
  mentions: () => hooks.mentions,
  find: findInTerminal,
  keepEarly,
};

function listen(): void {
  if (listening) return;
  listening = true;
  const { terminal } = tarvik;
  terminal.onData((id, text) => {
    const session = sessions.get(id);
    if (!session) return;
    spend(id, text.length);
    hooks.onOutput(id, text.length);
    session.write(text);
  });
  terminal.onQuiet((id, characters) => hooks.onOutput(id, characters));
  terminal.onSnapshot((id, snapshot) => sessions.get(id)?.catchUp(snapshot));
  terminal.onExit((id, code) => {
    sessions.get(id)?.end();
    hooks.onExit(id, code);
  });
  terminal.colors(terminalColors());
  onTerminalTheme(() => {
    terminal.colors(terminalColors());
    sessions.forEach((session) => session.repaint());
  });
}

function rest(id: string): void {
  wake(id);
  resting.set(id, { timer: setTimeout(() => retire(id), KEEP_MS), characters: 0 });
  if (resting.size > KEEP_LIVE) retire(resting.keys().next().value!);
}

function wake(id: string): void {
  clearTimeout(resting.get(id)?.timer);
  resting.delete(id);
}

function spend(id: string, characters: number): void {
  const rested = resting.get(id);
  if (!rested) return;
  rested.characters += characters;
  if (rested.characters > RESTING_BUDGET) queueMicrotask(() => resting.has(id) && retire(id));
}

/** From here on the host only counts what the shell prints. */
function retire(id: string): void {
  wake(id);
  const session = sessions.get(id);
  if (!session || session.place.seen) return;
  sessions.delete(id);
  tarvik.terminal.detach(id);
  session.dispose();
}
