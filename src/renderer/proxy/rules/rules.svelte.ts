/** Whose rules the window is about, and the sheet in which they are written. */
import type { Flow, ProxyLogEntry, ProxyRule, RuleAction } from '../../../shared/proxy.ts';
import type { Notice } from '../../frame/notice.svelte.ts';
import type { Folder, Move } from '../../state/folder.svelte.ts';
import { Listeners } from '../../state/listeners.ts';
import type { OperationHistory } from '../../state/operation-history.svelte.ts';
import { keepTyping } from '../../state/kept-typing.svelte.ts';
import { readJson } from '../../state/storage.ts';
import { NO_SETTINGS, ProjectRules } from './project-rules.svelte.ts';
import type { PackedRule } from './rule-draft.svelte.ts';
import { mockFrom, newRule } from './rule-model.ts';

const MOST_LOGS = 200;
const TOO_LONG = 'Only the first 16 MB of the response were kept: no rule can answer with all of it';
const KEY = 'tarvik.proxy.rules';

export class Rules {
  /** Those of the project in the window. */
  here: ProjectRules = $state.raw()!;
  /** Those that lie over the window: an agent may lead it elsewhere while somebody writes there. */
  inSheet = $state.raw<ProjectRules | null>(null);
  readonly closed = new Listeners();
  /** Whoever closes the window has been asked, and wants nothing of what they typed there. */
  isGivenUp = false;
  /** What scripts wrote. */
  logs = $state.raw<readonly ProxyLogEntry[]>([]);
  /** A project's worktrees share its rules. */
  readonly #projects = new Map<string, ProjectRules>();
  /** By project: what was typed before the page began anew. */
  readonly #before = new Map(Object.entries((readJson(KEY) ?? {}) as Record<string, PackedRule[]>));

  constructor(
    private notice: Notice,
    private folder: Folder,
    private history: OperationHistory,
  ) {
    this.here = this.#unknown();
    folder.moved.add((move) => void this.#arrive(move));
  }

  start(): void {
    tarvik.proxy.onSettings((project, settings) => this.#projects.get(project)?.take(settings));
    const typed = () => {
      const { draft, removed } = this.inSheet ?? this.here;
      return [removed, draft?.touched, draft?.packed()];
    };
    const isNothing = () => this.isGivenUp || this.unsavedCount === 0;
    keepTyping(KEY, typed, () => (isNothing() ? null : Object.fromEntries(this.#packed())));
    tarvik.proxy.onLog((entry) => (this.logs = [...this.logs, entry].slice(-MOST_LOGS)));
  }

  #unknown(): ProjectRules {
    return new ProjectRules(this.notice, this.history, this.folder.here, '');
  }

  #packed(): [project: string, drafts: PackedRule[]][] {
    const now = [...this.#projects].map(
      ([project, rules]) => [project, rules.unsaved.map((one) => one.packed())] as const,
    );
    return [...new Map([...this.#before, ...now])];
  }

  get unsavedCount(): number {
    return this.#packed().reduce((count, [, drafts]) => count + drafts.length, 0);
  }

  async #arrive({ sameRepository }: Move): Promise<void> {
    const { here } = this.folder;
    if (!sameRepository) this.here = this.#unknown();
    const project = await here.proxy.project().catch(() => null);
    if (project === null || here !== this.folder.here) return;
    const rules = this.#projects.get(project) ?? new ProjectRules(this.notice, this.history, here, project);
    this.#projects.set(project, rules);
    rules.takeUp(this.#before.get(project) ?? []);
    this.#before.delete(project);
    // The worktree that was asked before may have gone.
    rules.requests = here;
    rules.error = null;
    rules.take(await here.proxy.settings().catch(() => NO_SETTINGS));
    if (here === this.folder.here) this.here = rules;
  }

  open(id?: string): void {
    if (id !== undefined) this.here.edit(id);
    this.inSheet = this.here;
  }

  close(): void {
    if (!this.inSheet) return;
    // Its field is left only when the sheet has gone.
    void this.inSheet.saveHosts();
    this.inSheet = null;
    this.closed.tell();
  }

  add(rule: ProxyRule): Promise<boolean> {
    this.open();
    return this.here.add(rule);
  }

  // From a recorded request

  async mock(id: number): Promise<void> {
    const detail = await tarvik.proxy.detail(id);
    if (detail?.response?.truncated) this.notice.refuse(TOO_LONG);
    else if (detail?.response) await this.add(mockFrom(detail));
    else this.notice.refuse('There is no response to copy yet');
  }

  ruleFor({ url, method }: Flow, action: RuleAction): Promise<boolean> {
    return this.add(newRule(url, action, action.type === 'block' ? method : null));
  }
}
