/** The rules of the open project, and the one in the form. */
import { SvelteSet } from 'svelte/reactivity';
import type { Flow, ProxyLogEntry, ProxyRule, ProxySettings, RuleAction } from '../../../shared/proxy.ts';
import { answered } from '../../failure.ts';
import type { Notice } from '../../frame/notice.svelte.ts';
import type { Folder } from '../../state/folder.svelte.ts';
import { RuleDraft } from './rule-draft.svelte.ts';
import { defaultAction, mockFrom, newRule, type RuleType, titleOf } from './rule-model.ts';

const MOST_LOGS = 200;
const TOO_LONG = 'Only the first 16 MB of the response were kept: no rule can answer with all of it';
const NO_SETTINGS: ProxySettings = { decryptAll: true, hosts: [], rules: [] };

export class Rules {
  settings = $state.raw(NO_SETTINGS);
  /** They lie over the window. */
  isOpen = $state(false);
  editingId = $state<string | null>(null);
  draft = $state.raw<RuleDraft | null>(null);
  /** Why they could not be saved last. */
  error = $state<string | null>(null);
  /** What scripts wrote. */
  logs = $state.raw<readonly ProxyLogEntry[]>([]);
  /** Hosts as they are typed, and those there were when that began. */
  typedHosts = $state.raw<{ text: string; from: ProxySettings } | null>(null);
  /** What is typed and not saved waits here while another rule is looked at. */
  readonly #drafts = new Map<string, RuleDraft>();
  /** Made here and not saved from the form yet: the first save switches them on. */
  readonly #fresh = new SvelteSet<string>();

  readonly mocksOn = $derived(this.settings.rules.filter(({ enabled, action }) => enabled && action.type === 'mock'));

  constructor(
    private notice: Notice,
    private folder: Folder,
  ) {
    folder.moved.add(() => void this.#read());
  }

  start(): void {
    tarvik.proxy.onSettings((project, settings) => {
      const { rootPath = '', repository } = this.folder.workspace ?? {};
      if (project === rootPath) this.#take(settings);
      // A worktree has the rules of its project, and a folder inside a repository may have its own.
      else if (project === repository) void this.#follow();
    });
    tarvik.proxy.onLog((entry) => (this.logs = [...this.logs, entry].slice(-MOST_LOGS)));
  }

  async #read(): Promise<void> {
    if (!(await this.#follow())) return;
    this.error = null;
    this.typedHosts = null;
  }

  /** False: the window has moved on meanwhile. */
  async #follow(): Promise<boolean> {
    const { here } = this.folder;
    const settings = await here.proxy.settings().catch(() => NO_SETTINGS);
    if (here !== this.folder.here) return false;
    this.#take(settings);
    return true;
  }

  #take(settings: ProxySettings): void {
    this.settings = settings;
    this.#load();
  }

  get rules(): readonly ProxyRule[] {
    return this.settings.rules;
  }

  get editing(): ProxyRule | null {
    return this.rules.find(({ id }) => id === this.editingId) ?? null;
  }

  isFresh(id: string): boolean {
    return this.#fresh.has(id);
  }

  isScript(id: string | null): boolean {
    return this.rules.some((rule) => rule.id === id && rule.action.type === 'script');
  }

  // The form

  open(id?: string): void {
    if (id !== undefined) this.edit(id);
    this.isOpen = true;
  }

  edit(id: string | null): void {
    this.editingId = id;
    this.#load();
  }

  /** The form follows the stored rule until somebody types in it. */
  #load(): void {
    if (this.draft?.touched) this.#drafts.set(this.draft.rule.id, this.draft);
    const kept = this.#drafts.get(this.editingId ?? '');
    if (kept?.touched) this.draft = kept;
    else if (this.editing && this.draft?.rule.id === this.editingId) this.draft.follow(this.editing);
    else this.draft = this.editing && new RuleDraft(this.editing);
  }

  revert(): void {
    const { draft } = this;
    if (!draft) return;
    this.#drafts.delete(draft.rule.id);
    draft.touched = false;
    this.#load();
  }

  async saveDraft(): Promise<void> {
    const { draft } = this;
    if (!draft) return;
    const { changes } = draft;
    const rule = draft.finished();
    if (this.isFresh(rule.id) && rule.url.trim()) rule.enabled = true;
    if (!(await this.update(rule))) return;
    this.#fresh.delete(rule.id);
    // Somebody typed on meanwhile.
    if (draft.changes !== changes) return void (draft.rule.enabled = rule.enabled);
    draft.touched = false;
    this.#drafts.delete(rule.id);
    if (this.draft === draft) this.#load();
  }

  // Changes. Each is kept at once

  /** @param from what the change was made from; what others changed since stays */
  async #save(settings: ProxySettings, from = this.settings): Promise<boolean> {
    const { proxy } = this.folder.here;
    const saved = await answered(() => proxy.saveSettings(settings, from));
    this.error = saved.ok ? null : saved.error || 'The rules could not be saved';
    return saved.ok;
  }

  #saveRules(rules: ProxyRule[]): Promise<boolean> {
    return this.#save({ ...this.settings, rules });
  }

  add(rule: ProxyRule): Promise<boolean> {
    this.editingId = rule.id;
    this.isOpen = true;
    return this.#saveRules([...this.rules, rule]);
  }

  /** Begins a rule of a kind, off until it is known what it is about. */
  begin(type: RuleType): Promise<boolean> {
    const rule = { ...newRule('', defaultAction(type)), enabled: false };
    this.#fresh.add(rule.id);
    return this.add(rule);
  }

  duplicate(rule: ProxyRule): Promise<boolean> {
    return this.add({ ...structuredClone(rule), id: crypto.randomUUID(), name: `${titleOf(rule)} copy` });
  }

  /** One that somebody else has removed meanwhile comes back. */
  update(rule: ProxyRule): Promise<boolean> {
    const isThere = this.rules.some(({ id }) => id === rule.id);
    return this.#saveRules(
      isThere ? this.rules.map((one) => (one.id === rule.id ? rule : one)) : [...this.rules, rule],
    );
  }

  setEnabled(rule: ProxyRule, enabled: boolean): Promise<boolean> {
    if (this.draft?.rule.id === rule.id) this.draft.rule.enabled = enabled;
    this.#fresh.delete(rule.id);
    return this.update({ ...rule, enabled });
  }

  remove(id: string): Promise<boolean> {
    this.#drafts.delete(id);
    if (this.draft?.rule.id === id) this.draft.touched = false;
    if (this.editingId === id) this.edit(null);
    return this.#saveRules(this.rules.filter((rule) => rule.id !== id));
  }

  async move(id: string, offset: 1 | -1): Promise<void> {
    const rules = [...this.rules];
    const at = rules.findIndex((rule) => rule.id === id);
    if (at < 0 || !rules[at + offset]) return;
    const [moved] = rules.splice(at, 1);
    rules.splice(at + offset, 0, moved!);
    await this.#saveRules(rules);
  }

  async setDecryptAll(decryptAll: boolean): Promise<void> {
    await this.#save({ ...this.settings, decryptAll });
  }

  typeHosts(text: string): void {
    this.typedHosts = { text, from: this.typedHosts?.from ?? this.settings };
  }

  async saveHosts(): Promise<void> {
    const typed = this.typedHosts;
    if (!typed) return;
    const hosts = typed.text.split('\n').flatMap((line) => line.trim() || []);
    const isSame = hosts.join('\n') === typed.from.hosts.join('\n');
    const isSaved = isSame || (await this.#save({ ...typed.from, hosts }, typed.from));
    if (isSaved && this.typedHosts === typed) this.typedHosts = null;
  }

  async decryptHost(host: string): Promise<void> {
    if (this.settings.hosts.includes(host)) return;
    if (await this.#save({ ...this.settings, hosts: [...this.settings.hosts, host] })) {
      this.notice.flash(`${host} is decrypted from its next connection`);
    } else this.notice.refuse(this.error!);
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
