/** The shells: those that live, and those of the last launch that are to be started again. */
import type { LinkedPicture } from '../../shared/folder.ts';
import type { TerminalSession } from '../../shared/terminals.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import { answered } from '../failure.ts';
import { nameOf, straight } from '../files/paths.ts';
import { agentCloseQuestion, programCloseQuestion } from '../frame/close-questions.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Git } from '../git/git.svelte.ts';
import {
  allGroups,
  findGroup,
  closeGroup,
  hasItem,
  makeGroup,
  removeItemEverywhere,
  type Side,
  renameItem,
  pruneItems,
} from '../panes/layout-tree.ts';
import { lettersEnded } from '../keyboard/composing.ts';
import { type Asked, paneOf, type Keyboard } from '../keyboard/keyboard.svelte.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { NO_ROOT, shellIds, type ByRoot } from '../panes/stored-layout.ts';
import { outOfSight } from '../state/background-pace.ts';
import { Listeners } from '../state/listeners.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { RestoredWindow } from '../state/restored-window.ts';
import { removeText, writeText } from '../state/storage.ts';
import { inside, movedPath } from '../../shared/paths.ts';
import type { Displaced } from '../worktrees/displaced.ts';
import { deepest, type Worktrees } from '../worktrees/worktrees.svelte.ts';
import type { Tour } from '../tour/tour.svelte.ts';
import { agentBegins, awaitCommand, awaitsCommand, disposeTerminal, setSessionHooks, unsentIn } from './sessions.ts';
import { type AgentShell, type ClaudeShell, hasAgent, hasClaude, Shell } from './shell.svelte.ts';
import {
  firstWords,
  goesOn,
  isLeftover,
  movedShell,
  packShells,
  SHELLS_KEY,
  type Step,
  type StoredShell,
  takenIn,
  unsentAt,
} from './stored-shells.ts';

const ENTER_KEPT = 'That Enter only ended what you had typed ahead. It is kept, and the next Enter counts.';
const HELD_BACK = 'What you type is kept for the agent, and stands in its row once nothing is asked.';

/** How long output of unseen shells gathers before views are told. */
const UNREAD_TICK = 500;

/** A survey reads the machine's process table. */
const TERMINAL_WATCH_MS = 3_000;

/** A shell that lives no longer was ended by its own start-up files, as a rule. */
const AT_ONCE_MS = 2_000;
/** They may take their time, and a busy machine too: then it has failed before anybody typed. */
const SLOW_START_MS = 15_000;

/** Shells that end together, as they do when the program quits, are taken out of what is stored in one step. */
const EXIT_SAVE_MS = 1_500;

type NewTerminal = {
  cwd?: string;
  title?: string;
  /** The section it goes to; the one on screen when absent. */
  root?: string;
  /** The pane it goes to. */
  pane?: string;
  /** Behind the tab in front, without the focus. */
  background?: boolean;
  /** The press that asked for it, where it was not just now. */
  asked?: Asked;
  /** A command is typed there next: what a person types meanwhile is for the program that it starts. */
  awaitsCommand?: boolean;
  /** It is to go on with a conversation, which is not forgotten before its agent is there. */
  resuming?: StoredShell | null;
};

/** What is typed where a shell is to come. */
type EarlyKeys = { typed: string };
/** One that a person asked for and that is not there yet. */
type StartingShell = EarlyKeys & { pane: string };

export class Terminals {
  /** What runs in the shells was read; with `changed`, other agents than before. */
  readonly surveyed = new Listeners<[changed: boolean]>();
  /** A shell of an earlier launch runs again. */
  readonly restored = new Listeners<[id: string, shell: StoredShell]>();
  /** A worktree was moved or removed under these shells, which stand elsewhere now. */
  readonly displaced = new Listeners<[shells: readonly Shell[], where: Displaced]>();
  /** A shell was closed by hand; one that ends by itself is not told of. */
  readonly closed = new Listeners<[id: string]>();

  /** Where the folders of chats are; empty until that is known. */
  chatsRoot = $state('');
  imagePreview = $state.raw<LinkedPicture | null>(null);
  storedShellsText: string | null = null;

  unreadTick = $state(0);
  unreadTimer: ReturnType<typeof setTimeout> | null = null;

  /** Every shell in the panes on screen, in front or behind another tab. */
  readonly visibleTerminals = $derived.by(() => new Set(shellIds(this.sections.layout)));
  /** What one looks at: the tabs in front of the panes on screen. */
  readonly inFront = $derived.by(() => new Set(allGroups(this.sections.layout).map(({ activeId }) => activeId)));
  /** The oldest first. */
  shells = $state.raw<readonly Shell[]>([]);
  /** By tab: the shells not started again yet. */
  pendingShells = $state.raw<ReadonlyMap<string, StoredShell>>(new Map());
  starting = $state<StartingShell | null>(null);
  /** No shell can be started at all: those of the last launch keep their tabs until one can. */
  noneStarts = $state(false);
  /** Why the last shell did not start, while there is no other to show. */
  terminalError = $state<string | null>(null);

  /** By the tab of a shell of the last launch, or by the root that gets its first one. */
  readonly #early = new Map<string, EarlyKeys>();
  readonly #restoredRoots = new Set<string>();
  #restoring: Promise<unknown> = Promise.resolve();
  #watch: ReturnType<typeof setInterval> | null = null;
  /** Surveys since any shell printed. */
  #quietSurveys = 0;
  #exitSave: ReturnType<typeof setTimeout> | null = null;

  constructor(
    restored: RestoredWindow,
    private notice: Notice,
    private folder: Folder,
    private sections: Sections,
    private keyboard: Keyboard,
    private panes: Panes,
    tour: Tour,
    private git: Git,
    private worktrees: Worktrees,
    private documents: Documents,
  ) {
    this.shells = restored.living.map(({ session, stored }) => new Shell(session, stored));
    this.pendingShells = restored.pending;
    sections.shown.add((root) => this.markRead(root));
    tour.mayCover.add(() => this.#isAtPrompt());
    keyboard.agents = {
      isIn: (tab) => this.#isAgents(tab),
      look: (tab) => (this.shell(tab) ? this.look() : null),
    };
    worktrees.displaced.add((displaced) => this.#follow(displaced));
    worktrees.returned.add((displaced) => this.#follow(displaced));
    worktrees.settled.add((moved) => this.#tellOfMoves(moved));
    sections.owners.set('terminal', {
      label: (id) => this.terminalLabel(id),
      look: (ids) => (ids.some((id) => this.shell(id)) ? this.look() : null),
      question: (ids) => this.#closeQuestion(ids),
      release: (id) => this.closeTerminal(id),
      lasts: (id) => this.pendingShells.has(id) || this.shell(id) !== undefined,
      stored: (kept) => this.storeShells(kept),
    });
  }

  #closeQuestion(ids: string[]) {
    const running = this.shells.filter((shell) => ids.includes(shell.id) && shell.running !== null);
    if (running.length === 0) return null;
    const working = running.filter(hasAgent);
    const agents = working.map(({ agent }) => agent);
    if (working.length < running.length) {
      return {
        question: programCloseQuestion(
          running.map((shell) => shell.running!),
          'tabs',
        ),
        agents,
      };
    }
    const place = working.every(({ id }) => this.isChatTerminal(id)) ? 'chat' : 'worktree';
    return {
      question: agentCloseQuestion(
        agents,
        place,
        working.every(({ isResting }) => isResting),
      ),
      agents,
    };
  }

  shell(id: string | null): Shell | undefined {
    return this.shells.find((shell) => shell.id === id);
  }

  /** The shells on a checkout's row of the panel, and not on that of one nested in it. */
  on({ path }: { path: string }): Shell[] {
    return this.shells.filter((shell) => this.worktrees.onRow(shell, path));
  }

  /** Those in which a coding agent runs. */
  get withAgents(): AgentShell[] {
    return this.shells.filter(hasAgent);
  }

  get withClaude(): ClaudeShell[] {
    return this.shells.filter(hasClaude);
  }

  agentsOn(row: { path: string }): AgentShell[] {
    return this.on(row).filter(hasAgent);
  }

  // Output of shells that nobody looks at

  /** Runs for every chunk that any shell prints. */
  noteOutput(terminalId: string, characters: number): void {
    this.#quietSurveys = 0;
    const shell = this.shell(terminalId);
    if (!shell?.prints(characters) || this.visibleTerminals.has(terminalId)) return;
    shell.unread += characters;
    this.unreadTimer ??= setTimeout(() => {
      this.unreadTimer = null;
      this.unreadTick += 1;
    }, UNREAD_TICK);
  }

  markRead(root: string): void {
    for (const shell of this.shells) if (inside(shell.cwd, root)) shell.unread = 0;
    this.unreadTick += 1;
  }

  /** How much the shells of a worktree printed since anyone looked at them. */
  worktreeUnread(row: { path: string }): number {
    void this.unreadTick;
    return this.on(row).reduce((sum, { unread }) => sum + unread, 0);
  }

  /** Keeps, for each stored shell tab, what it takes to start its shell again. */
  storeShells(sections: ByRoot): void {
    const kept = new Set([...sections.values()].flatMap((section) => shellIds(section.tree)));
    const live = new Map(this.shells.filter(({ id }) => kept.has(id)).map((shell) => [shell.id, shell.stored]));
    const pending = new Map([...this.pendingShells].filter(([id]) => kept.has(id)));
    const text = packShells(live, pending);
    // Most changes of the layout leave the shells as they were.
    if (text !== this.storedShellsText && writeText(SHELLS_KEY, text)) this.storedShellsText = text;
  }

  // Shells in panes

  async newTerminalInPane(groupId = this.sections.focusedGroupId): Promise<void> {
    this.panes.leaveChat();
    await this.newTerminal({ pane: groupId });
  }

  /** Whoever waits for a shell types on at once: it gets that when it is there. */
  earlyKeys(place: string): EarlyKeys {
    const known = this.#early.get(place);
    if (known) return known;
    const keys = $state({ typed: '' });
    this.#early.set(place, keys);
    return keys;
  }

  /** No shell came there: the next one has nothing to do with it. */
  forgetEarly(place: string): void {
    this.#early.delete(place);
  }

  #handEarly(id: string, place: string, awaitsCommand = false, before = ''): void {
    const typed = before + (this.#early.get(place)?.typed ?? '');
    this.#early.delete(place);
    const pane = this.sections.paneGroups.find(({ activeId }) => activeId === id);
    if (pane) this.keyboard.keepPane(pane.id);
    if (awaitsCommand) awaitCommand(id, typed);
    else if (typed) tarvik.terminal.write(id, typed.replaceAll('\n', '\r'));
  }

  /** A new pane with a shell in it. One that does not start leaves the panes as they were. */
  async splitTerminal(edge: Side, groupId = this.sections.focusedGroupId): Promise<void> {
    const source = findGroup(this.sections.layout, groupId);
    if (!source) return;
    if (source.items.length === 0) {
      await this.newTerminal({ pane: source.id });
      return;
    }
    const fresh = makeGroup();
    this.panes.splitWith(fresh, edge, source.id);
    if (await this.newTerminal({ pane: fresh.id })) return;
    if (findGroup(this.sections.layout, fresh.id)) this.sections.setLayout(closeGroup(this.sections.layout, fresh.id));
    this.sections.focusGroup(source.id);
  }

  /** Puts the keyboard into a shell: the one in front, else the nearest, else a new one. */
  showTerminal(): void {
    this.panes.leaveChat();
    if (this.panes.activeTerminalId) return this.keyboard.givePane();
    const shells = this.sections.paneGroups.flatMap((group) =>
      group.items.filter((item) => item.kind === 'terminal').map((item) => ({ group, item })),
    );
    // One in sight is meant before one behind a file: that may be an agent's, and would take a command for an order.
    const nearest = shells.find(({ group, item }) => group.activeId === item.id) ?? shells[0];
    if (nearest) this.panes.selectItem(nearest.group.id, nearest.item.id);
    else void this.newTerminalInPane();
  }

  start(): void {
    setSessionHooks({
      onExit: (id, code) => this.#exited(id, code),
      onOutput: (id, characters) => this.noteOutput(id, characters),
      agentIn: (id) => !!this.shell(id)?.agent,
      onEnterKept: () => this.notice.announce(ENTER_KEPT),
      onBegun: (id) => this.#begun(id),
      onHeldBack: (id) => this.inFront.has(id) && this.notice.announce(HELD_BACK),
      onPictureLink: (link) => void this.previewLinkedImage(link),
      onFileLink: (path) => this.openLinkedFile(path),
    });
    tarvik.terminal.onLost(() => {
      this.terminalError = 'The process that ran all terminals ended by accident.';
      this.notice.announce(this.terminalError);
    });
    for (const { id, awaits, stored } of this.shells) {
      if (awaits === 'command' && goesOn(stored)) awaitCommand(id, firstWords(stored));
      else if (stored.starts) agentBegins(id, firstWords(stored));
      if (awaits) this.restored.tell(id, stored);
    }
    if (this.shells.length) this.watchTerminals();
  }

  /** From then on it is found again by its conversation; or it has ended, and nobody starts it once more. */
  #begun(id: string): void {
    const shell = this.shell(id);
    if (!shell?.starts) return;
    shell.starts = undefined;
    this.sections.persistLayout();
  }

  /** Its tab goes: a shell that ended before anyone saw it would otherwise seem never to have been asked for. */
  #exited(id: string, code: number): void {
    if (this.#neverBegan(id, code)) {
      this.#tellFailure(`The shell ended at once, with code ${code}. Its start-up files may say why.`);
    }
    // Whoever ends a shell with one "Ctrl+D" too many, or was in the middle of a word, does not mean a text.
    if (id === this.panes.activeTerminalId) this.keyboard.cutOff('texts', paneOf(this.sections.focusedGroupId));
    this.removeTerminal(id, 'exited');
  }

  #neverBegan(id: string, code: number): boolean {
    const age = performance.now() - (this.shell(id)?.startedAt ?? -Infinity);
    const { hasBegun } = unsentIn(id);
    // Whoever has opened one by mistake ends it at once.
    if (age < AT_ONCE_MS) return code > 0 || (code === 0 && !hasBegun);
    return age < SLOW_START_MS && code > 0 && !hasBegun;
  }

  #tellFailure(error: string): void {
    this.terminalError = error;
    this.notice.refuse(error);
  }

  /** Answers the new shell's id, or null when it did not start: then the reason is shown. */
  async newTerminal(target: NewTerminal = {}): Promise<string | null> {
    // Without a folder there are no panes: the shell would run on where nobody sees it.
    const root = target.root ?? this.sections.activeRoot;
    if (root === NO_ROOT) {
      this.notice.refuse('Open a folder first: shells stand in its panes.');
      return null;
    }
    const isAwaited = root === this.sections.activeRoot && !target.background;
    if (isAwaited) this.starting = { pane: target.pane ?? this.sections.focusedGroupId, typed: '' };
    const starting = isAwaited ? this.starting : null;
    const { asked = performance.now() } = target;
    const created = await answered(() => tarvik.terminal.create(target.cwd ?? root, target.title));
    await lettersEnded();
    if (this.starting === starting) this.starting = null;
    if (!created.ok) {
      this.#tellFailure(created.error);
      return null;
    }
    this.#add(created.session, target.resuming);
    const item = { kind: 'terminal', id: created.session.id } as const;
    const isHere = root === this.sections.activeRoot;
    const isShown = isHere && !target.background;
    const isAside = isShown && this.panes.placeAside(asked, target.pane ?? null, item);
    // Whoever has gone on to another folder meanwhile does not want it in the panes there.
    if (isHere && target.pane && !isAside) this.panes.placeItem(target.pane, item, undefined, asked);
    else if (!isAside) this.sections.placeInSection(root, item, target.background, target.pane);
    this.#handEarly(item.id, root, target.awaitsCommand, starting?.typed);
    if (isShown && !isAside) this.keyboard.givePane(undefined, asked);
    return item.id;
  }

  /** One that stands in no pane, for a chat shows it. What is typed there waits for the agent that it is to run. */
  async newChatTerminal(folder: string, title: string): Promise<string | null> {
    const created = await answered(() => tarvik.terminal.create(folder, title));
    if (!created.ok) {
      this.notice.refuse(created.error);
      return null;
    }
    this.#add(created.session);
    awaitCommand(created.session.id, '');
    return created.session.id;
  }

  /** Ends a shell and takes its tab away. */
  closeTerminal(id: string): void {
    tarvik.terminal.kill(id);
    this.removeTerminal(id);
    this.closed.tell(id);
  }

  /** The same for several, and done when nothing that ran in them is left. */
  async endTerminals(ids: readonly string[]): Promise<void> {
    // Asked first: a shell that was only told to end is forgotten, with what runs in it.
    const ended = tarvik.terminal.end([...ids]);
    for (const id of ids) {
      this.removeTerminal(id);
      this.closed.tell(id);
    }
    await ended;
  }

  removeTerminal(id: string, how: 'closed' | 'exited' = 'closed'): void {
    const key = (this.shell(id) ?? this.pendingShell(id))?.key;
    if (key && how === 'closed') removeText(unsentAt(key));
    this.shells = this.shells.filter((shell) => shell.id !== id);
    this.forgetPending(id);
    this.sections.removeEverywhere(id);
    disposeTerminal(id);
    if (how === 'closed') return this.sections.persistLayout();
    if (this.sections.quitting) return;
    this.#exitSave ??= setTimeout(() => {
      this.#exitSave = null;
      this.sections.persistLayout();
    }, EXIT_SAVE_MS);
  }

  /** For a picture that a program named with a link. */
  async previewLinkedImage(link: string): Promise<void> {
    const picture = await tarvik.images.preview(link).catch(() => null);
    if (picture) this.imagePreview = picture;
    else this.notice.refuse('That image is no longer there');
  }

  openLinkedFile(path: string): void {
    const target = straight(path);
    if (this.folder.workspace && inside(target, this.folder.workspace.rootPath)) void this.documents.openFile(target);
    else this.notice.refuse('That file is outside the project');
  }

  #add(
    session: TerminalSession,
    resuming: StoredShell | null = null,
    { message = '', key, starts = resuming?.starts }: Partial<StoredShell> = {},
  ): void {
    this.terminalError = null;
    const shell = new Shell(session);
    shell.startedAt = performance.now();
    shell.begin();
    shell.resuming = resuming;
    shell.message = message;
    shell.key = key ?? shell.key;
    shell.starts = starts;
    shell.awaits = resuming ? 'command' : message ? 'message' : null;
    this.shells = [...this.shells, shell];
    this.watchTerminals();
  }

  converses(shell: Shell, conversation: string): void {
    if (shell.conversation === conversation) return;
    shell.conversation = conversation;
    this.sections.persistLayout();
  }

  /** What runs in a worktree that somebody moves or removes goes on: it is seen, and can be ended, where that is now. */
  #follow(where: Displaced): void {
    const { record, from, to, isGone } = where;
    const isBack = ({ lost }: Shell) => !isGone && lost?.record === record;
    const stoodIn = (shell: Shell) => (isBack(shell) ? shell.lost!.folder : shell.cwd);
    const stood = this.shells.filter((shell) => inside(stoodIn(shell), from) && !this.isChatTerminal(shell.id));
    for (const shell of stood) {
      const folder = stoodIn(shell);
      if (isGone) Object.assign(shell, { lost: { folder, record }, cwd: to });
      else shell.follow(folder, from, to);
    }
    // What is on screen stays there until the window leaves.
    if (isGone && !inside(this.sections.activeRoot, from)) this.leaveSections(from, to);
    const owed = (shell: StoredShell) => (isGone ? takenIn(shell, from, to) : movedShell(shell, from, to));
    this.pendingShells = new Map([...this.pendingShells].map(([tab, shell]) => [tab, owed(shell)]));
    const restored = [...this.#restoredRoots].filter((root) => inside(root, from));
    for (const root of restored) this.#restoredRoots.delete(root);
    for (const root of isGone ? [] : restored) this.#restoredRoots.add(movedPath(root, from, to));
    this.displaced.tell(stood, where);
    for (const shell of stood.filter(isBack)) {
      shell.lost = null;
      // What one looks at stays until one goes there.
      if (!this.inFront.has(shell.id)) this.#bringTo(to, shell.id);
    }
    if (stood.length === 0) return;
    this.sections.persistLayout();
    if (isGone) this.notice.refuse(`${nameOf(from)} is gone. What still runs there is listed with ${nameOf(to)} now.`);
  }

  #tellOfMoves(moved: readonly Displaced[]): void {
    for (const { from, to } of moved) {
      if (!this.shells.some(({ id, cwd }) => inside(cwd, to) && !this.isChatTerminal(id))) continue;
      this.notice.flash(`${nameOf(from)} was moved to ${to}, and what runs there with it.`);
    }
  }

  /** Nobody comes to the panes of a folder that is gone any more. */
  leaveSections(gone: string, root: string): void {
    const left = [...this.sections.byRoot].filter(([other]) => inside(other, gone));
    const tabs = new Set(left.flatMap(([, { tree }]) => shellIds(tree)));
    for (const { id } of this.shells.filter((shell) => tabs.has(shell.id))) this.#bringTo(root, id);
  }

  #bringTo(root: string, id: string): void {
    this.sections.removeEverywhere(id);
    this.sections.placeInSection(root, { kind: 'terminal', id }, true);
  }

  /** Its agent goes on in another folder, and the shell with it; or it is back where it began. */
  moveShell(shell: Shell, folder: string): void {
    shell.cwd = folder;
    this.sections.persistLayout();
  }

  // Shells of an earlier launch

  pendingShell(id: string): StoredShell | null {
    return this.pendingShells.get(id) ?? null;
  }

  forgetPending(id: string): void {
    this.forgetEarly(id);
    if (this.pendingShells.has(id)) {
      this.pendingShells = new Map([...this.pendingShells].filter(([tab]) => tab !== id));
    }
  }

  /** It has come so far; null: all the way. */
  comesBack(id: string, awaits: Step | null): void {
    const shell = this.shell(id);
    if (!shell || shell.awaits === awaits) return;
    shell.awaits = awaits;
    this.sections.persistLayout();
  }

  /** What somebody has begun to write to its agent; `isOwed`: that is still to have it, also after a reload. */
  keepMessage(shell: Shell, message: string, isOwed: boolean): void {
    const awaits = shell.awaits && shell.awaits !== 'message' ? shell.awaits : isOwed ? 'message' : null;
    if (shell.message === message && shell.awaits === awaits) return;
    shell.message = message;
    if (message) writeText(unsentAt(shell.key), message);
    else removeText(unsentAt(shell.key));
    shell.awaits = awaits;
    if (shell.resuming) shell.resuming = { ...shell.resuming, message };
    this.sections.persistLayout();
  }

  /** An agent that was to take up its conversation has done so, or never will. */
  resumed(id: string): void {
    const shell = this.shell(id);
    if (!shell?.resuming) return;
    shell.resuming = null;
    this.comesBack(id, shell.message ? 'message' : null);
    // What it printed on the way was said in an earlier launch.
    shell.unread = 0;
    this.unreadTick += 1;
  }

  /** Starts the shells again that stood in a root's section: once, and one section after another. */
  restoreShells(root: string): Promise<void> {
    const restored = this.#restoring.then(() => this.#restoreNow(root));
    this.#restoring = restored.catch(() => {});
    return restored;
  }

  async #restoreNow(root: string): Promise<void> {
    if (this.sections.quitting || this.#restoredRoots.has(root)) return;
    this.#restoredRoots.add(root);
    const section = this.sections.byRoot.get(root);
    if (!section) return;
    const lasts = (id: string) => this.shell(id) !== undefined || this.pendingShells.has(id);
    const tree = pruneItems(section.tree, ({ kind, id }) => kind === 'file' || lasts(id));
    this.sections.amend(root, { tree });
    // Under their new names: the shells of this launch get those that the tabs were stored with.
    this.sections.persistLayout();

    // What is looked at comes first.
    const groups = allGroups(tree);
    const focused = groups.filter((group) => group.id === section.focusedGroupId);
    const fronts = [...focused, ...groups].flatMap(({ activeId }) => activeId ?? []);
    const all = groups.flatMap(({ items }) => items.map(({ id }) => id));
    const owed = [...new Set([...fronts, ...all])].filter((id) => this.pendingShells.has(id));
    const left: string[] = [];
    const failed: string[] = [];
    for (const id of owed) {
      const shell = this.pendingShell(id);
      if (!shell || this.sections.quitting) continue;
      // Somebody may be typing into the one in front.
      if (!fronts.includes(id) && (await isLeftover(shell))) left.push(id);
      else if (!(await this.#restoreShell(root, id, shell))) failed.push(id);
    }
    const wanted = owed.length - left.length;
    this.noneStarts = failed.length > 0 && failed.length === wanted && !(await this.#canStart(root));
    if (this.noneStarts) return void this.#restoredRoots.delete(root);
    for (const id of [...left, ...failed]) {
      const section = this.sections.byRoot.get(root);
      if (section) this.sections.amend(root, { tree: removeItemEverywhere(section.tree, id) });
      this.forgetPending(id);
    }
    this.sections.persistLayout();
  }

  async #canStart(root: string): Promise<boolean> {
    const created = await answered(() => tarvik.terminal.create(root));
    if (created.ok) tarvik.terminal.kill(created.session.id);
    return created.ok;
  }

  /** False: it did not start, and its tab still waits. */
  async #restoreShell(root: string, tab: string, { awaits: _, ...shell }: StoredShell): Promise<boolean> {
    const start = (folder: string) => answered(() => tarvik.terminal.create(folder, shell.title));
    let created = await start(shell.folder ?? shell.cwd);
    // It stood in one that has gone since.
    if (!created.ok && shell.folder) created = await start(shell.cwd);
    await lettersEnded();
    // The tab may have been closed, or its section dropped, while the shell started.
    const section = this.sections.byRoot.get(root);
    const wanted = section !== undefined && this.pendingShells.has(tab) && hasItem(section.tree, tab);
    if (created.ok && wanted) {
      const { id } = created.session;
      this.#add({ ...created.session, cwd: shell.cwd }, shell.agent ? shell : null, shell);
      this.sections.amend(root, { tree: renameItem(section.tree, tab, id) });
      this.#handEarly(id, tab, goesOn(shell), firstWords(shell));
      this.restored.tell(id, shell);
    } else if (created.ok) {
      tarvik.terminal.kill(created.session.id);
    } else {
      this.#tellFailure(created.error);
      return false;
    }
    this.forgetPending(tab);
    // A page that is loaded anew before the last one has started would start this one again.
    this.sections.persistLayout();
    return true;
  }

  // What runs in the shells

  /** Surveys the shells until there are none. */
  watchTerminals(): void {
    if (this.#watch !== null) return;
    void this.#survey();
    this.#watch = setInterval(() => {
      if (!this.shells.length) this.#stopWatching();
      // What starts or ends in a shell prints something, if only a prompt, and may do so a moment before.
      else if (this.#quietSurveys >= 2 && !this.withAgents.length) return;
      else if (!outOfSight('terminals')) void this.#survey();
    }, TERMINAL_WATCH_MS);
  }

  #stopWatching(): void {
    clearInterval(this.#watch!);
    this.#watch = null;
    this.surveyed.tell(true);
  }

  async #survey(): Promise<void> {
    this.#quietSurveys++;
    const changed = await this.#read();
    if (changed !== null) this.#tell(changed);
  }

  /**
   * Reads what runs in the shells now: for whoever is about to act on it, since the last survey is seconds old.
   * False: nobody could tell, and the shells say what they said before.
   */
  async look(): Promise<boolean> {
    const changed = await this.#read();
    if (changed) this.#tell(true);
    return changed !== null;
  }

  /** Answers whether an agent has started or ended; null when nothing could be read. */
  async #read(): Promise<boolean | null> {
    const asked = this.shells;
    const rows = await tarvik.terminal.activity().catch(() => null);
    if (!rows) return null;
    const found = new Map(rows.map((row) => [row.id, row]));
    const places = () => asked.map(({ place }) => place).join('\n');
    const before = places();
    const changed = asked.map((shell) => shell.read(found.get(shell.id))).includes(true);
    if (places() !== before) this.sections.persistLayout();
    return changed;
  }

  /** Whether what is typed there is for an agent, as far as is known. */
  #isAgents(id: string): boolean {
    const pending = this.pendingShells.get(id);
    return pending ? goesOn(pending) : !!this.shell(id)?.awaitedAgent || awaitsCommand(id);
  }

  /** Whether no command runs in the shells that one looks at. */
  async #isAtPrompt(): Promise<boolean> {
    const isFree = () => !this.shells.some(({ id, running }) => running !== null && this.inFront.has(id));
    return isFree() && (await this.look()) && isFree();
  }

  #tell(changed: boolean): void {
    this.surveyed.tell(changed);
    if (changed) this.sections.persistLayout();
  }

  setChatsRoot(root: string): void {
    this.chatsRoot = root;
  }

  isChatTerminal(id: string): boolean {
    const { chatsRoot } = this;
    return chatsRoot !== '' && inside(this.shell(id)?.cwd ?? '', chatsRoot);
  }

  /** What a shell's tab is called: one in which an agent works goes by its branch. */
  terminalLabel(id: string): string {
    const shell = this.shell(id);
    if (!shell) return this.pendingShells.get(id)?.title ?? 'Terminal';
    if (!shell.agent) return shell.title;
    const row = deepest(this.worktrees.rows, shell.cwd);
    // Among the agents of the checkout that took it in, it goes by where it came from.
    if (shell.isStranded || (row && !inside(shell.place, row.path))) return nameOf(shell.lostPlace ?? shell.place);
    if (row) return this.#branchIn(row) || row.name;
    const here = this.sections.activeRoot !== NO_ROOT && inside(shell.cwd, this.sections.activeRoot);
    return (here && this.git.here.status?.branch) || shell.title;
  }

  /** The list is read only while somebody sees it, but that of the window may have switched. */
  #branchIn({ active, branch }: WorktreeRow): string | null {
    const { status } = this.git.here;
    if (!active || !status?.branch) return branch;
    return status.rebasing ?? (status.detached ? null : status.branch);
  }

  elsewhereTerminal(id: string): string | null {
    return this.worktrees.elsewhere(this.shell(id)?.cwd ?? '');
  }
}
