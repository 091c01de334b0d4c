import type { ProxyRule, RuleAction } from '../../../shared/proxy.ts';
import { defaultAction, headerLines, parseHeaderLines, type RuleType } from './rule-model.ts';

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

  constructor(rule: ProxyRule) {
    this.#read(rule);
  }

  #read(rule: ProxyRule): void {
    this.rule = structuredClone(rule);
    this.#readHeaders(rule.action);
  }

  /** The rule as it is stored now. Whoever has the caret in the form keeps it. */
  follow(rule: ProxyRule): void {
    if (JSON.stringify(this.finished()) !== JSON.stringify(rule)) this.#read(rule);
  }

  #readHeaders(action: RuleAction): void {
    this.mockHeaders = action.type === 'mock' ? headerLines(action.headers) : '';
    this.requestEdits = action.type === 'headers' ? headerLines(action.request) : '';
    this.responseEdits = action.type === 'headers' ? headerLines(action.response) : '';
  }

  touch(): void {
    this.touched = true;
    this.changes += 1;
  }

  setAction(action: RuleAction): void {
    this.rule.action = action;
    this.touch();
  }

  setKind(type: RuleType): void {
    if (type === this.rule.action.type) return;
    const action = defaultAction(type);
    this.#readHeaders(action);
    this.setAction(action);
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
