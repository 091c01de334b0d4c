/**
 * For page tests: a store, or the page's own `app`, over a main process of the test's making. A test that imports
 * `app` or a component imports this file first.
 */
import '../components/testing.ts';
import type { TerminalSession } from '../../shared/terminals.ts';
import { AppState } from './app-state.svelte.ts';
import { readRestoredWindow } from './restored-window.ts';

/** What members of `tarvik` answer, nested as they are there. */
type Answers = { [member: string]: unknown };

const nothing = async () => [];
const NOTHING: Answers = {
  getRecentFolders: nothing,
  getFavouriteFolders: nothing,
  listDirectory: nothing,
  getToolchains: nothing,
  getDevices: nothing,
  getRunningDevices: nothing,
  getVariants: nothing,
  getTasks: nothing,
  fileStamps: nothing,
  at: () => tarvik,
  terminal: { list: nothing },
  worktrees: { listFor: nothing, findRepositories: nothing },
};

/** Any other member is there and silent: a request answers undefined, a subscription how to end it. */
function member(name: string, given: unknown, fallback: unknown): unknown {
  const value = given ?? fallback;
  if (value !== undefined && (typeof value !== 'object' || value === null)) return value;
  const silent = () => (/^on[A-Z]/.test(name) ? () => {} : Promise.resolve(undefined));
  return new Proxy(silent, {
    get: (_, key) =>
      // A promise that resolves to a member must not take it for another promise.
      typeof key === 'string' && key !== 'then'
        ? member(key, (given as Answers | undefined)?.[key], (fallback as Answers | undefined)?.[key])
        : undefined,
  });
}

export function useBridge(answers: Answers = {}): void {
  Object.assign(globalThis, { tarvik: member('tarvik', answers, NOTHING) });
}

/** A new store as the page would build it, from what is in local storage and the shells that still run. */
export function newApp(answers: Answers = {}, living: TerminalSession[] = []): AppState {
  useBridge(answers);
  return new AppState(readRestoredWindow(living));
}

useBridge();
