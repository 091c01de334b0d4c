/** The shells: those that live, and those of the last launch that are to be started again. */
import type { TerminalSession } from '../../shared/terminals.ts';
import { straight } from '../files/paths.ts';
import { disposeTerminal, focusTerminal, setSessionHooks } from '../terminals/sessions.ts';
import { outOfSight } from './background-pace.ts';
import { RunState } from './runs.svelte.ts';
import { allGroups, hasItem, pruneItems, removeItemEverywhere, renameItem } from './layout-tree.ts';
import type { RestoredWindow } from './restored-window.ts';
import type { StoredShell } from './stored-shells.ts';
import { inside } from './workspaces-list.ts';

/** A survey reads the machine's process table. */
const TERMINAL_WATCH_MS = 3_000;
/** Shells that end together, as they do when the program quits, are taken out of what is stored in one step. */
const EXIT_SAVE_MS = 1_500;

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

export class TerminalState extends RunState {
  terminals = $state<TerminalSession[]>([]);
  /** By shell: the coding agent that runs in it now. */
  terminalAgents = $state.raw<ReadonlyMap<string, string>>(new Map());
  /** By shell: the process of that agent. */
  terminalAgentPids: ReadonlyMap<string, number> = new Map();
  /** By shell: the process in its foreground. */
  terminalForeground = $state.raw<ReadonlyMap<string, string>>(new Map());
  /** By shell: the Claude Code conversation it is in. */
  claudeSessionIds: ReadonlyMap<string, string> = new Map();
  /** By tab: the shells not started again yet. */
  pendingShells = $state.raw<ReadonlyMap<string, StoredShell>>(new Map());
  /** Why the last shell did not start, while there is no other to show. */
  terminalError = $state<string | null>(null);

  readonly #restoredRoots = new Set<string>();
  #restoring: Promise<unknown> = Promise.resolve();
  #watch: ReturnType<typeof setInterval> | null = null;
  #exitSave: ReturnType<typeof setTimeout> | null = null;

  constructor(restored: RestoredWindow) {
    super(restored);
    this.terminals = restored.living.map(({ session }) => session);
    this.pendingShells = restored.pending;
    // Until the first survey: a layout stored before it must not forget which agents run.
    const known = restored.living.flatMap(({ session, stored }) => (stored ? [{ id: session.id, ...stored }] : []));
    this.terminalAgents = new Map(known.flatMap(({ id, agent }) => (agent ? [[id, agent]] : [])));
    this.claudeSessionIds = new Map(known.flatMap(({ id, session }) => (session ? [[id, session]] : [])));
  }

  protected startTerminals(): void {
    setSessionHooks({
      onExit: (id) => this.removeTerminal(id, 'exited'),
      onOutput: (id, characters) => this.noteOutput(id, characters),
      agentIn: (id) => this.terminalAgents.has(id),
      onPictureLink: (link) => void this.previewLinkedImage(link),
      onFileLink: (path) => this.openLinkedFile(path),
    });
    if (this.terminals.length) this.watchTerminals();
  }

  /** Answers whether a shell started; if not, the reason is shown. */
  async newTerminal(target: NewTerminal = {}): Promise<boolean> {
    const created = await tarvik.terminal.create(target.cwd, target.title);
    if (!created.ok) {
      this.terminalError = created.error;
      this.flash(created.error);
      return false;
    }
    this.#add(created.session);
    const item = { kind: 'terminal', id: created.session.id } as const;
    const root = target.root ?? this.activeRoot;
    if (target.pane) this.placeItem(target.pane, item);
    else this.placeInSection(root, item, target.background);
    if (root === this.activeRoot && !target.background) this.focusTerminal(item.id);
    return true;
  }

  /** Ends a shell and takes its tab away. */
  closeTerminal(id: string): void {
    tarvik.terminal.kill(id);
    this.removeTerminal(id);
  }

  removeTerminal(id: string, how: 'closed' | 'exited' = 'closed'): void {
    this.terminals = this.terminals.filter((terminal) => terminal.id !== id);
    this.forgetPending(id);
    this.removeEverywhere(id);
    disposeTerminal(id);
    if (how === 'closed') return this.persistLayout();
    if (this.quitting) return;
    this.#exitSave ??= setTimeout(() => {
      this.#exitSave = null;
      this.persistLayout();
    }, EXIT_SAVE_MS);
  }

  /** Gives the keyboard to a shell. */
  focusTerminal(id: string): void {
    focusTerminal(id);
  }

  /** For a picture that a program named with a link. */
  async previewLinkedImage(link: string): Promise<void> {
    const picture = await tarvik.images.preview(link).catch(() => null);
    if (picture) this.imagePreview = picture;
    else this.flash('That image is no longer there');
  }

  openLinkedFile(path: string): void {
    const target = straight(path);
    if (this.workspace && inside(target, this.workspace.rootPath)) void this.app.openFile(target);
    else this.flash('That file is outside the project');
  }

  #add(session: TerminalSession): void {
    this.terminalError = null;
    this.terminals = [...this.terminals, session];
    this.watchTerminals();
  }

  // Shells of an earlier launch

  pendingShell(id: string): StoredShell | null {
    return this.pendingShells.get(id) ?? null;
  }

  forgetPending(id: string): void {
    if (this.pendingShells.has(id)) {
      this.pendingShells = new Map([...this.pendingShells].filter(([tab]) => tab !== id));
    }
  }

  /** Starts the shells again that stood in a root's section: once, and one section after another. */
  restoreShells(root: string): Promise<void> {
    const restored = this.#restoring.then(() => this.#restoreNow(root));
    this.#restoring = restored.catch(() => {});
    return restored;
  }

  async #restoreNow(root: string): Promise<void> {
    if (this.quitting || this.#restoredRoots.has(root)) return;
    this.#restoredRoots.add(root);
    const section = this.sections.get(root);
    if (!section) return;
    const lives = (id: string) => this.terminals.some((terminal) => terminal.id === id);
    const tree = pruneItems(section.tree, ({ kind, id }) => kind === 'file' || lives(id) || this.pendingShells.has(id));
    this.amend(root, { tree });

    // What is looked at comes first.
    const groups = allGroups(tree);
    const focused = groups.filter((group) => group.id === section.focusedGroupId);
    const fronts = [...focused, ...groups].flatMap(({ activeId }) => activeId ?? []);
    const all = groups.flatMap(({ items }) => items.map(({ id }) => id));
    const owed = [...new Set([...fronts, ...all])].filter((id) => this.pendingShells.has(id));
    for (const id of owed) {
      const shell = this.pendingShell(id);
      if (shell && !this.quitting) await this.#restoreShell(root, id, shell);
    }
    this.persistLayout();
    // The window has just opened or was reloaded: whoever sees a prompt types.
    const front = root === this.activeRoot ? this.activeTerminalId : null;
    if (front && document.activeElement === document.body) this.focusTerminal(front);
  }

  async #restoreShell(root: string, tab: string, { cwd, title }: StoredShell): Promise<void> {
    const created = await tarvik.terminal.create(cwd, title);
    // The tab may have been closed, or its section dropped, while the shell started.
    const section = this.sections.get(root);
    const wanted = section !== undefined && this.pendingShells.has(tab) && hasItem(section.tree, tab);
    if (created.ok && wanted) {
      this.#add(created.session);
      this.amend(root, { tree: renameItem(section.tree, tab, created.session.id) });
    } else if (created.ok) {
      tarvik.terminal.kill(created.session.id);
    } else {
      this.terminalError = created.error;
      this.flash(created.error);
      if (section) this.amend(root, { tree: removeItemEverywhere(section.tree, tab) });
    }
    this.forgetPending(tab);
  }

  // What runs in the shells

  /** Surveys the shells until there are none. */
  watchTerminals(): void {
    if (this.#watch !== null) return;
    void this.refreshTerminalActivity();
    this.#watch = setInterval(() => {
      if (!this.terminals.length) this.#stopWatching();
      else if (!outOfSight('terminals')) void this.refreshTerminalActivity();
    }, TERMINAL_WATCH_MS);
  }

  #stopWatching(): void {
    clearInterval(this.#watch!);
    this.#watch = null;
    this.terminalAgents = new Map();
    this.terminalAgentPids = new Map();
  }

  /** One survey; a failed one leaves everything as it was. */
  async refreshTerminalActivity(): Promise<void> {
    const rows = await tarvik.terminal.activity().catch(() => null);
    if (!rows) return;
    const foreground = new Map(rows.map(({ id, command }) => [id, command]));
    const agents = new Map(rows.flatMap(({ id, agent }) => (agent ? [[id, agent]] : [])));
    this.terminalAgentPids = new Map(rows.flatMap(({ id, agentPid }) => (agentPid ? [[id, agentPid]] : [])));
    // Views watch these: an unchanged answer must not draw them again.
    if (!same(foreground, this.terminalForeground)) this.terminalForeground = foreground;
    if (same(agents, this.terminalAgents)) return;
    this.terminalAgents = agents;
    this.persistLayout();
  }
}

function same<Value>(one: ReadonlyMap<string, Value>, other: ReadonlyMap<string, Value>): boolean {
  return one.size === other.size && [...one].every(([key, value]) => other.get(key) === value);
}
