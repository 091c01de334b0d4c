/** The shortcuts as the developer changed them. Only the differences are kept, under the ids of their actions. */
import { platform, type Platform } from '../platform.ts';
import { isRecord, readJson, writeText } from '../state/storage.ts';
import {
  EDITOR_ACTIONS,
  GLOBAL_ACTIONS,
  PALETTE_ACTIONS,
  PAUSED_EDITOR_ACTIONS,
  TERMINAL_ACTIONS,
  TREE_ACTIONS,
  type ActionDefinition,
  type GlobalActionId,
  type PaletteActionId,
  type TerminalActionId,
} from './actions.ts';
import {
  canonicalChord,
  chordsFor,
  conflicts,
  isRebound,
  type KeymapOverrides,
  type KeyPress,
  resolve,
  shortcutLabel,
} from './chords.ts';

const KEYMAP_KEY = 'tarvik.keymap';

const EDITOR = EDITOR_ACTIONS.filter((action) => !PAUSED_EDITOR_ACTIONS.has(action.id));
const REBINDABLE: readonly ActionDefinition[] = [...GLOBAL_ACTIONS, ...EDITOR];
export const ALL_ACTIONS: readonly ActionDefinition[] = [...REBINDABLE, ...TREE_ACTIONS, ...TERMINAL_ACTIONS];

const FIXED_CATEGORIES = new Set([...TREE_ACTIONS, ...TERMINAL_ACTIONS].map((action) => action.category));

/** The view that such an action belongs to takes its keys itself. */
export const isFixed = (action: ActionDefinition): boolean => FIXED_CATEGORIES.has(action.category);

export class KeymapState {
  /** Replaced whole by every change. */
  overrides = $state.raw<KeymapOverrides>(readStored());

  constructor(readonly platform: Platform) {}

  /** The chords that several actions hold; the first of them wins. */
  readonly clashes = $derived.by(() => conflicts(REBINDABLE, this.platform, this.overrides));

  get changed(): number {
    return Object.keys(this.overrides).length;
  }

  chords(action: ActionDefinition): readonly string[] {
    return chordsFor(action, this.platform, this.overrides);
  }

  /** Those that it has while nobody changes them. */
  defaults(action: ActionDefinition): readonly string[] {
    return chordsFor(action, this.platform, {});
  }

  label(action: ActionDefinition): string {
    return shortcutLabel(action, this.platform, this.overrides);
  }

  rebound(action: ActionDefinition): boolean {
    return isRebound(action, this.overrides);
  }

  /** The window's own action that a key press means, if any. */
  actionFor(event: KeyPress): ActionDefinition | undefined {
    return resolve(GLOBAL_ACTIONS, event, this.platform, this.overrides);
  }

  /** What a code editor does with a key press, for the fields that belong to it. */
  editorActionFor(event: KeyPress): ActionDefinition | undefined {
    return resolve(EDITOR, event, this.platform, this.overrides);
  }

  /** No chords at all leave the action without a key. */
  rebind(action: ActionDefinition, chords: readonly string[]): void {
    this.#write({ ...this.overrides, [action.id]: chords.map(canonicalChord) });
  }

  reset(action: ActionDefinition): void {
    const { [action.id]: _, ...others } = this.overrides;
    this.#write(others);
  }

  resetAll(): void {
    this.#write({});
  }

  #write(overrides: KeymapOverrides): void {
    this.overrides = overrides;
    writeText(KEYMAP_KEY, JSON.stringify(overrides));
  }
}

/** A stored entry that makes no sense is left out, and the others stay. */
function readStored(): KeymapOverrides {
  const stored = readJson(KEYMAP_KEY);
  if (!isRecord(stored)) return {};
  const entries = Object.entries(stored).filter(
    (entry): entry is [string, string[]] =>
      Array.isArray(entry[1]) && entry[1].every((chord) => typeof chord === 'string'),
  );
  return Object.fromEntries(entries);
}

export const keymap = new KeymapState(platform);

/** The keys to show beside a command, as they are now; undefined for an action without any. */
export function actionShortcut(id: GlobalActionId | PaletteActionId | TerminalActionId): string | undefined {
  const action = [...GLOBAL_ACTIONS, ...PALETTE_ACTIONS, ...TERMINAL_ACTIONS].find((candidate) => candidate.id === id);
  return (action && keymap.label(action)) || undefined;
}
