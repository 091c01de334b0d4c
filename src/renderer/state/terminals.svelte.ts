/** The shells: those that live, and those of the last launch that are to be started again. */
import type { TerminalSession } from '../../shared/terminals.ts';
import { DeviceState } from './devices.svelte.ts';
import type { RestoredWindow } from './restored-window.ts';
import type { StoredShell } from './stored-shells.ts';

export type NewTerminal = {
  cwd?: string;
  title?: string;
  /** The section it goes to; the one on screen when absent. */
  root?: string;
  /** The pane it goes to. */
  pane?: string;
  /** Behind the tab in front, without the focus. */
  background?: boolean;
};

export class TerminalState extends DeviceState {
  terminals = $state<TerminalSession[]>([]);
  /** By shell: the coding agent that runs in it now. */
  terminalAgents = $state.raw<ReadonlyMap<string, string>>(new Map());
  /** By shell: the Claude Code conversation it is in. */
  claudeSessionIds: ReadonlyMap<string, string> = new Map();
  /** By tab: the shells not started again yet. */
  pendingShells = $state.raw<ReadonlyMap<string, StoredShell>>(new Map());

  constructor(restored: RestoredWindow) {
    super(restored);
    this.terminals = restored.living.map(({ session }) => session);
    this.pendingShells = restored.pending;
    // Until the first survey: a layout stored before it must not forget which agents run.
    const known = restored.living.flatMap(({ session, stored }) => (stored ? [{ id: session.id, ...stored }] : []));
    this.terminalAgents = new Map(known.flatMap(({ id, agent }) => (agent ? [[id, agent]] : [])));
    this.claudeSessionIds = new Map(known.flatMap(({ id, session }) => (session ? [[id, session]] : [])));
  }

  /** Answers whether a shell started; if not, the reason is shown. */
  async newTerminal(target: NewTerminal = {}): Promise<boolean> {
    return false;
  }

  /** Ends a shell and takes its tab away. */
  closeTerminal(id: string): void {}

  /** Starts the shells again that stood in a root's section. */
  async restoreShells(root: string): Promise<void> {}

  /** Gives the keyboard to a shell. */
  focusTerminal(id: string): void {}
}
