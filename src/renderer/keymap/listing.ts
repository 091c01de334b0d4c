/** How the shortcuts are listed, in their sheet and in the settings. */
import type { ActionDefinition } from './actions.ts';
import { chordLabel } from './chords.ts';
import { ALL_ACTIONS, type KeymapState } from './keymap.svelte.ts';

type ActionGroup = { category: string; actions: ActionDefinition[] };

/** The actions whose title, category or keys contain the text, by category. */
export function listActions(keymap: KeymapState, filter: string): ActionGroup[] {
  const wanted = filter.trim().toLowerCase();
  const groups = new Map<string, ActionDefinition[]>();
  for (const action of ALL_ACTIONS) {
    const { title, category } = action;
    if (!`${title} ${category} ${keymap.label(action)}`.toLowerCase().includes(wanted)) continue;
    groups.set(category, [...(groups.get(category) ?? []), action]);
  }
  return [...groups].map(([category, actions]) => ({ category, actions }));
}

/** By action: with what its chord clashes. */
export function clashMessages({ clashes, platform }: KeymapState): ReadonlyMap<string, string> {
  const titleOf = (id: string) => ALL_ACTIONS.find((action) => action.id === id)?.title ?? id;
  const messages = new Map<string, string>();
  for (const { chord, actionIds } of clashes) {
    for (const id of actionIds) {
      const others = actionIds.map(titleOf).filter((title) => title !== titleOf(id));
      messages.set(id, `${chordLabel(chord, platform)} also runs ${others.join(', ')}`);
    }
  }
  return messages;
}
