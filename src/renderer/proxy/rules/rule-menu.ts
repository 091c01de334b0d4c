import type { ProxyRule } from '../../../shared/proxy.ts';
import type { ContextMenuItem } from '../../components/ContextMenu.svelte';
import type { ProjectRules } from './project-rules.svelte.ts';

export function ruleMenu(rules: ProjectRules, rule: ProxyRule): ContextMenuItem[] {
  const at = rules.rules.findIndex(({ id }) => id === rule.id);
  const isFirst = at <= 0;
  const isLast = at === rules.rules.length - 1;
  return [
    { label: rule.enabled ? 'Turn Off' : 'Turn On', run: () => rules.setEnabled(rule, !rule.enabled) },
    { label: 'Duplicate', run: () => rules.duplicate(rule) },
    ...(isFirst ? [] : [{ label: 'Move Up', separatorBefore: true, run: () => rules.move(rule.id, -1) }]),
    ...(isLast ? [] : [{ label: 'Move Down', separatorBefore: isFirst, run: () => rules.move(rule.id, 1) }]),
    { label: 'Delete', danger: true, separatorBefore: true, run: () => rules.remove(rule.id) },
  ];
}
