/**
 * The page's terminals, one for each shell that is on screen or was a moment ago. A shell hidden for longer has
 * none: the terminal host keeps its screen, and showing it again begins with that.
 */
import type { SearchDirection } from '../components/FindFields.svelte';
import type { SearchOptions } from '../components/MatchToggles.svelte';
import { FirstMessage } from './first-message.ts';
import type { MentionHooks } from './mention-links.ts';
import { clearSearch, NO_MATCHES, onFound, searchIn, type SearchResult } from './search.ts';
import { ShellTerminal, type ShellHooks } from './shell-terminal.ts';
import { onTerminalTheme, terminalColors } from './theme.ts';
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
  /** So much was typed for an agent that is starting; empty: it has that. */
  onWaiting(id: string, words: string): void;
  /** That agent has ended instead, or never came. */
  onLeft(id: string, words: string): void;
  /** An agent has asked all that it begins with, or has ended before that. */
  onBegun(id: string): void;
  /** It asks something first, and what was typed for it waits. */
  onHeldBack(id: string): void;
  /** An Enter belonged to such words, and neither sent nor answered anything. */
  onEnterKept(): void;
};

let hooks: SessionHooks = {
  onExit: () => {},
  onOutput: () => {},
  onWaiting: () => {},
  onLeft: () => {},
  onBegun: () => {},
  onHeldBack: () => {},
  onEnterKept: () => {},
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
  firstMessages.delete(id);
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

/** By shell in which an agent is about to start. */
const firstMessages = new Map<string, FirstMessage>();

/** A command is to be typed into a new shell: until then no key reaches that, for the two would be one line. */
export function awaitCommand(id: string, typed: string): void {
  const message = new FirstMessage(id, typed, {
    onWaiting: (words) => hooks.onWaiting(id, words),
    onThere(keys) {
      hooks.onWaiting(id, '');
      unsentIn(id).text = '';
      noteKeys(id, keys);
    },
    onLeft: (words) => hooks.onLeft(id, words),
    isEmptied: () => unsentIn(id).text === '',
    onBegun: () => hooks.onBegun(id),
    onHeldBack: () => hooks.onHeldBack(id),
    onEnterKept: () => hooks.onEnterKept(),
  });
  firstMessages.set(id, message);
}

/** An agent is about to be started there, or has yet to get what was typed for it. */
export const awaitsCommand = (id: string): boolean => firstMessages.get(id)?.isOver === false;

/** The window is still on its way to that shell. Answers what to call when it stands there, or never will. */
export function typeElsewhereFor(id: string, typing: { typed: string }): () => void {
  const message = firstMessages.get(id);
  message?.expect(typing);
  return () => message?.arrive();
}

/** A new shell may take its time, and ask for a passphrase. */
export const noteBeginning = (id: string, asksForKey: boolean): void => firstMessages.get(id)?.seeBeginning(asksForKey);

/** Runs the command of an agent that a new shell was opened for: what is typed there is its first message. */
export function startAgentInShell(id: string, command: string): void {
  tarvik.terminal.write(id, `${command}\r`);
  firstMessages.get(id)?.begin();
}

/** The page was loaded anew while an agent began there. `typed` was to be its first message, and still is. */
export function agentBegins(id: string, typed: string): void {
  awaitCommand(id, typed);
  firstMessages.get(id)!.begin();
  firstMessages.get(id)!.heard();
}

/** Runs any other command that a new shell was opened for. What was typed there is for that, as in every terminal. */
export function runInNewShell(id: string, command: string): void {
  const typed = firstMessages.get(id)?.giveUp() ?? '';
  tarvik.terminal.write(id, `${command}\r${typed.replaceAll('\n', ' ')}`);
}

/** The same in a shell that was there before. False: no prompt reads there, and nothing was typed. */
export async function startAgentAtPrompt(id: string, command: string): Promise<boolean> {
  awaitCommand(id, '');
  const isAtPrompt = await typeAtPrompt(id, command, true);
  if (isAtPrompt) firstMessages.get(id)?.begin();
  else noAgentComes(id);
  return isAtPrompt;
}

/** No agent starts in a shell that waited for one. */
export function noAgentComes(id: string): void {
  firstMessages.get(id)?.leave();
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
  keepEarly: (id, data) => firstMessages.get(id)?.takes(data) ?? false,
};

function listen(): void {
  if (listening) return;
  listening = true;
  const { terminal } = tarvik;
  const hear = (id: string) => firstMessages.get(id)?.heard();
  terminal.onData((id, text) => {
    hear(id);
    const session = sessions.get(id);
    if (!session) return;
    spend(id, text.length);
    hooks.onOutput(id, text.length);
    session.write(text);
  });
  terminal.onQuiet((id, characters) => {
    hear(id);
    hooks.onOutput(id, characters);
  });
  terminal.onSnapshot((id, snapshot) => {
    hear(id);
    sessions.get(id)?.catchUp(snapshot);
  });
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
