/** The rules of one project, and what somebody types of them: it waits here while the window is elsewhere. */
import type { Place } from '../../../shared/keeper.ts';
import type { ProxyRule, ProxySettings } from '../../../shared/proxy.ts';
import { Turns } from '../../../shared/turns.ts';
import { answered } from '../../failure.ts';
import { nameOf } from '../../files/paths.ts';
import type { Notice } from '../../frame/notice.svelte.ts';
import type { OperationHistory, WayBack } from '../../state/operation-history.svelte.ts';
import { readJson, removeText, writeText } from '../../state/storage.ts';
import { type PackedRule, RuleDraft } from './rule-draft.svelte.ts';
import { defaultAction, newRule, type RuleType, titleOf } from './rule-model.ts';

export const NO_SETTINGS: ProxySettings = { decryptAll: true, hosts: [], rules: [] };

/** What is typed of a rule goes with it, and comes back with it. */
type Removed = { rule: ProxyRule; at: number; typed: RuleDraft | undefined };
/** As they are typed, and those there were when that began. */
type TypedHosts = { text: string; from: readonly string[] };

export class ProjectRules {
  settings = $state.raw(NO_SETTINGS);
  editingId = $state<string | null>(null);
  draft = $state.raw<RuleDraft | null>(null);
  /** Why they could not be saved last. */
  error = $state<string | null>(null);
  typedHosts: TypedHosts | null = $state.raw(null);
  /** The rule deleted last, until another change is made. */
  removed = $state.raw<(Removed & { forget: () => void }) | null>(null);
  /** What is typed and not saved waits here while another rule is looked at. */
  readonly #drafts = new Map<string, RuleDraft>();

  readonly mocksOn = $derived(this.settings.rules.filter(({ enabled, action }) => enabled && action.type === 'mock'));

  /** @param requests about a folder of the project that is there still */
  constructor(
    private notice: Notice,
    private history: OperationHistory,
    public requests: typeof tarvik,
    private project: string,
  ) {
    this.typedHosts = readJson(this.#hostsPlace) as TypedHosts | null;
  }

  get name(): string {
    return nameOf(this.project);
  }

  get #hostsPlace(): Place {
    return `tarvik.proxy.hosts:${this.project}`;
  }

  /** As they are stored now. */
  take(settings: ProxySettings): void {
    this.settings = settings;
    this.#load();
  }

  get rules(): readonly ProxyRule[] {
    return this.settings.rules;
  }

  get editing(): ProxyRule | null {
    return this.rules.find(({ id }) => id === this.editingId) ?? null;
  }

  /** It was only begun, by now maybe before a restart: its first save with a URL switches it on. */
  isFresh(id: string): boolean {
    return this.rules.some((rule) => rule.id === id && !rule.enabled && !rule.url.trim());
  }

  /** Something in the form is neither saved nor given up. */
  get isWritten(): boolean {
    const { draft } = this;
    return this.typedHosts !== null || (draft !== null && (draft.touched || this.isFresh(draft.rule.id)));
  }

  /** What is typed and not saved, also of rules that are not looked at. */
  get unsaved(): RuleDraft[] {
    const drafts = new Set([...this.#drafts.values(), ...(this.draft ? [this.draft] : [])]);
    return [...drafts].filter(({ touched }) => touched);
  }

  takeUp(drafts: readonly PackedRule[]): void {
    for (const draft of drafts) this.#drafts.set(draft.rule.id, RuleDraft.unpacked(draft));
  }

  // The form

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
    // Somebody typed on meanwhile.
    if (draft.changes !== changes) return void (draft.rule.enabled = rule.enabled);
    draft.touched = false;
    this.#drafts.delete(rule.id);
    if (this.draft === draft) this.#load();
  }

  // Changes. Each is kept at once, or refused

  /** @param from what the change was made from; what others changed since stays */
  async #save(settings: ProxySettings, from = this.settings): Promise<boolean> {
    this.removed = null;
    const saved = await answered(() => this.requests.proxy.saveSettings(settings, from));
    this.error = saved.ok ? null : saved.error || 'The rules could not be saved';
    // A rule can be switched off where no form is in sight.
    if (this.error !== null) this.notice.refuse(this.error);
    return saved.ok;
  }

  #saveRules(rules: ProxyRule[]): Promise<boolean> {
    return this.#save({ ...this.settings, rules });
  }

  add(rule: ProxyRule): Promise<boolean> {
    this.editingId = rule.id;
    return this.#saveRules([...this.rules, rule]);
  }

  /** Begins a rule of a kind, off until it is known what it is about. */
  begin(type: RuleType): Promise<boolean> {
    const rule = { ...newRule('', defaultAction(type)), enabled: false };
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

  async setEnabled(rule: ProxyRule, enabled: boolean): Promise<void> {
    if (!(await this.update({ ...rule, enabled }))) return;
    // What is typed of it is saved with that, later.
    for (const draft of [this.draft, this.#drafts.get(rule.id)]) {
      if (draft?.rule.id === rule.id) draft.rule.enabled = enabled;
    }
  }

  async remove(id: string): Promise<void> {
    const at = this.rules.findIndex((one) => one.id === id);
    const rule = this.rules[at];
    const isEdited = this.editingId === id;
    if (isEdited) this.edit(null);
    if (!(await this.#saveRules(this.rules.filter((one) => one.id !== id)))) {
      if (isEdited && this.editingId === null) this.edit(id);
    } else if (rule) {
      const removed = { rule, at, typed: this.#drafts.get(id) };
      this.#drafts.delete(id);
      const undo = () => this.#putBack(removed);
      const forget = this.history.record({ label: 'Delete rule', detail: titleOf(rule), undo });
      this.removed = { ...removed, forget };
    }
  }

  async #putBack({ rule, at, typed }: Removed): Promise<WayBack> {
    const rules = this.rules.filter(({ id }) => id !== rule.id);
    rules.splice(at, 0, rule);
    if (!(await this.#saveRules(rules))) return { ok: false, error: this.error! };
    if (typed) this.#drafts.set(rule.id, typed);
    this.edit(rule.id);
    return { ok: true };
  }

  async undoRemoval(): Promise<void> {
    const { removed } = this;
    if (removed && (await this.#putBack(removed)).ok) removed.forget();
  }

  /** A held key asks for the next step before the last one is kept: each begins where that has led. */
  readonly #moves = new Turns();

  move(id: string, offset: 1 | -1): Promise<void> {
    return this.#moves.next(() => this.#moveNow(id, offset));
  }

  async #moveNow(id: string, offset: 1 | -1): Promise<void> {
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
    this.typedHosts = { text, from: this.typedHosts?.from ?? this.settings.hosts };
    writeText(this.#hostsPlace, JSON.stringify(this.typedHosts));
  }

  async saveHosts(): Promise<void> {
    const typed = this.typedHosts;
    if (!typed) return;
    const hosts = typed.text.split('\n').flatMap((line) => line.trim() || []);
    const isSame = hosts.join('\n') === typed.from.join('\n');
    const from = { ...this.settings, hosts: [...typed.from] };
    const isSaved = isSame || (await this.#save({ ...from, hosts }, from));
    if (!isSaved || this.typedHosts !== typed) return;
    this.typedHosts = null;
    removeText(this.#hostsPlace);
  }

  async decryptHost(host: string): Promise<void> {
    if (this.settings.hosts.includes(host)) return;
    if (await this.#save({ ...this.settings, hosts: [...this.settings.hosts, host] })) {
      this.notice.flash(`${host} is decrypted from its next connection`);
    }
  }
}
