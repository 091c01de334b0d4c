/**
 * For page tests: a store, or the page's own `app`, over a main process of the test's making. A test that imports
 * `app` or a component imports this file first.
 */
import '../components/testing.ts';
import { afterAll, beforeEach } from 'vitest';
import { channels } from '../../shared/channels.ts';
import { type Declarations, isDeclaration } from '../../shared/channels/kinds.ts';
import { noScreen, type TerminalSession } from '../../shared/terminals.ts';
import { AppState } from './app-state.svelte.ts';
import { beginWith } from './keeper.ts';
import { readRestoredWindow } from './restored-window.ts';

/** What a store looks at again and again it would look at once more when the page of the tests has gone. */
const { setInterval } = globalThis;
const repeating: ReturnType<typeof setInterval>[] = [];
globalThis.setInterval = ((...args: Parameters<typeof setInterval>) => {
  const timer = setInterval(...args);
  repeating.push(timer);
  return timer;
}) as typeof setInterval;
afterAll(() => repeating.forEach((timer) => clearInterval(timer)));

/** What members of `tarvik` answer, nested as they are there. */
type Given = { [member: string]: unknown };

const nothing = async () => [];
/** A machine on which nothing is going on. */
const QUIET: Given = {
  getRecentFolders: nothing,
  getFavouriteFolders: nothing,
  listDirectory: nothing,
  getToolchains: nothing,
  getDevices: nothing,
  getRunningDevices: nothing,
  getVariants: nothing,
  getTasks: nothing,
  atWork: nothing,
  selectDevice: async () => {},
  selectVariant: async () => {},
  fileStamps: nothing,
  readAdded: async () => null,
  keeper: {
    texts: async () => ({}),
    comeTo: async () => ({}),
    keep: async () => {},
    drop: async () => {},
    beginTyped: async () => true,
    addTyped: async () => true,
    dropTyped: async () => {},
    refusal: async () => null,
    typedFiles: nothing,
    versions: nothing,
    moved: async () => {},
  },
  git: { status: async () => null, canStop: async () => true, rollbacks: nothing },
  proxy: {
    flows: nothing,
    clear: nothing,
    remove: nothing,
    status: async () => ({ running: false, port: null, recording: true, targets: [] }),
    project: async () => '',
    settings: async () => ({ decryptAll: true, hosts: [], rules: [] }),
  },
  terminal: { list: nothing, activity: nothing, screen: async () => noScreen() },
  agents: {
    claudeSession: async () => null,
    codexSession: async () => null,
    modeOf: async () => null,
    context: async () => null,
    subagents: nothing,
  },
  github: {
    state: async () => ({ accounts: [], locked: [], project: null, deviceFlow: false, persistent: true }),
    branchPulls: async () => ({ repo: null, pulls: {}, error: null }),
  },
  worktrees: { list: nothing, listFor: nothing, findRepositories: nothing, config: async () => null },
};

/** A request that neither the test nor a quiet machine answers is a mistake: of the test, or of the page. */
function sideOf(declarations: Declarations, given: Given, quiet: Given): Given {
  const members = Object.entries(declarations).map(([name, entry]): [string, unknown] => {
    const answer = given[name] ?? quiet[name];
    if (!isDeclaration(entry)) return [name, sideOf(entry, (given[name] ?? {}) as Given, (quiet[name] ?? {}) as Given)];
    if (answer !== undefined) return [name, answer];
    if (entry.kind !== 'request') return [name, () => (/^on[A-Z]/.test(name) ? () => {} : undefined)];
    const unknown = async () => {
      throw new Error(`This test answers no "${entry.channel}".`);
    };
    return [name, unknown];
  });
  return Object.fromEntries(members);
}

export function useBridge(answers: Given = {}): void {
  const side = { platform: 'linux', ...sideOf(channels, answers, QUIET), at: () => side };
  Object.assign(globalThis, { tarvik: side });
}

/** A new store as the page would build it, from what is stored, and the shells that still run. */
export function newApp(answers: Given = {}, living: TerminalSession[] = []): AppState {
  useBridge(answers);
  return new AppState(readRestoredWindow(living));
}

useBridge();
// Within a test what was written is there for the next page.
beforeEach(() => beginWith({}));
