import type { ProxyRule, RuleAction } from '../../../shared/proxy.ts';
import { defaultAction, headerLines, parseHeaderLines, type RuleType } from './rule-model.ts';

export type PackedRule = { rule: ProxyRule } & Pick<RuleDraft, 'mockHeaders' | 'requestEdits' | 'responseEdits'>;

/** A rule as it stands in the form. */
export class RuleDraft {
  rule: ProxyRule = $state({} as ProxyRule);
  /** One on each line, as they are typed. */
  mockHeaders = $state('');
  requestEdits = $state('');
  responseEdits = $state('');
  /** Something is not saved yet. */
  touched = $state(false);
  /** Counts what was typed, also while a save is under way. */
  changes = 0;
  /** What was typed for another kind: one slips easily from one to the next. */
  readonly #others = new Map<RuleType, RuleAction>();

  constructor(rule: ProxyRule) {
    this.#readHeaders(defaultAction('mock'));
    this.#read(rule);
  }

  #read(rule: ProxyRule): void {
    this.rule = structuredClone(rule);
    this.#readHeaders(rule.action);
  }

  #readHeaders(action: RuleAction): void {
    if (action.type === 'mock') this.mockHeaders = headerLines(action.headers);
    if (action.type !== 'headers') return;
    this.requestEdits = headerLines(action.request);
    this.responseEdits = headerLines(action.response);
  }

  /** The rule as it is stored now. Whoever has the caret in the form keeps it. */
  follow(rule: ProxyRule): void {
    if (JSON.stringify(this.finished()) !== JSON.stringify(rule)) this.#read(rule);
  }

  /** For a page that begins anew. */
  packed(): PackedRule {
    const { mockHeaders, requestEdits, responseEdits } = this;
    return { rule: $state.snapshot(this.rule) as ProxyRule, mockHeaders, requestEdits, responseEdits };
  }

  static unpacked({ rule, ...headers }: PackedRule): RuleDraft {
    const draft = Object.assign(new RuleDraft(rule), headers);
    draft.touch();
    return draft;
  }

  touch(): void {
    this.touched = true;
    this.changes += 1;
  }

  /** A rule that is called by its address goes on so. */
  setUrl(url: string): void {
    const { rule } = this;
    if (rule.name !== '' && rule.name === rule.url) rule.name = url;
    rule.url = url;
  }

  setAction(action: RuleAction): void {
    this.rule.action = action;
    this.touch();
  }

  setKind(type: RuleType): void {
    const { action } = this.rule;
    if (type === action.type) return;
    this.#others.set(action.type, action);
    this.setAction(this.#others.get(type) ?? defaultAction(type));
  }

  /** What is saved. */
  finished(): ProxyRule {
    const rule = $state.snapshot(this.rule) as ProxyRule;
    const { action } = rule;
    if (action.type === 'mock') {
      action.headers = parseHeaderLines(this.mockHeaders).map(({ name, value }) => ({ name, value: value ?? '' }));
    } else if (action.type === 'headers') {
      action.request = parseHeaderLines(this.requestEdits);
      action.response = parseHeaderLines(this.responseEdits);
    }
    return rule;
  }
}
