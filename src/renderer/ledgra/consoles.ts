/** The page's consoles, one for each checkout that anything ran in, whether a view shows them or not. */
import type { SearchDirection } from '../components/FindFields.svelte';
import type { SearchOptions } from '../components/MatchToggles.svelte';
import type { MentionHooks } from '../terminals/mention-links.ts';
import { clearSearch, NO_MATCHES, onFound, searchIn, type SearchResult } from '../terminals/search.ts';
import { onTerminalTheme } from '../terminals/theme.ts';
import { ConsoleTerminal } from './console-terminal.ts';

const consoles = new Map<string, ConsoleTerminal>();
let links: MentionHooks | null = null;
onTerminalTheme(() => consoles.forEach((console) => console.repaint()));

function open(id: string): ConsoleTerminal {
  let console = consoles.get(id);
  if (!console) consoles.set(id, (console = new ConsoleTerminal(() => links)));
  return console;
}

/** Who knows the files that builds and crashes complain about. */
export function linkConsoles(hooks: MentionHooks): void {
  links = hooks;
}

/** @param folder where whoever speaks runs: the places that it names lead from there */
export function writeConsole(id: string, text: string, folder?: string): void {
  open(id).write(text, folder);
}

/** Tarvik's own words, in grey between what programs say. */
export function narrateConsole(id: string, text: string): void {
  writeConsole(id, text.replace(/[^\n]+/g, '\x1b[38;5;245m$&\x1b[0m'));
}

export function clearConsole(id: string): void {
  consoles.get(id)?.clear();
}

/** Shows only the lines that contain a text, whatever their case; an empty text shows all. */
export function filterConsole(id: string, text: string): void {
  open(id).filter(text);
}

export function consoleLineCounts(id: string): { total: number; visible: number } {
  return consoles.get(id)?.lines.counts ?? { total: 0, visible: 0 };
}

/** Whether so many lines would show with that filter. */
export function consoleMatches(id: string, filter: string, enough: number): boolean {
  return consoles.get(id)?.lines.matchesAtLeast(filter, enough) ?? false;
}

/** Whether any line contains a text, also one that has scrolled out of the terminal. */
export function consoleHolds(id: string, text: string): boolean {
  return consoles.get(id)?.lines.holds(text) ?? false;
}

/** Shows a console in a container; answers how to take it out again. */
export function mountConsole(id: string, container: HTMLElement): () => void {
  return open(id).show(container);
}

export function searchConsole(
  id: string,
  query: string,
  direction: SearchDirection,
  options: SearchOptions,
): SearchResult {
  const console = consoles.get(id);
  return console ? searchIn(console, query, direction, options) : NO_MATCHES;
}

/** What is found changes with what is printed. */
export function onConsoleFound(id: string, hear: (found: SearchResult) => void): () => void {
  return onFound(open(id), hear);
}

export function clearConsoleSearch(id: string): void {
  const console = consoles.get(id);
  if (console) clearSearch(console);
}

/** Scrolls to the newest line, and goes on with it. */
export function followConsole(id: string): void {
  consoles.get(id)?.terminal.scrollToBottom();
}

/** One that is on screen stays there, empty. */
export function disposeAllConsoles(except: ReadonlySet<string> = new Set()): void {
  for (const [id, console] of consoles) {
    if (except.has(id)) continue;
    if (console.shown) console.clear();
    else {
      console.dispose();
      consoles.delete(id);
    }
  }
}

/** A command of the Edit menu for the console that has the keyboard; false when there is none or nothing to do. */
export function editFocusedConsole(command: string): boolean {
  return [...consoles.values()].find(({ focused }) => focused)?.edit(command) ?? false;
}
