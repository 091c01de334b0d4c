/**
 * The window's keymap inside code editors. An editor sees every key first and has many of its own, so the actions
 * that work there are its bindings too.
 */
import type { editor } from 'monaco-editor';
import {
  type ActionDefinition,
  EDITOR_ACTIONS,
  GLOBAL_ACTIONS,
  type GlobalActionId,
  PAUSED_EDITOR_ACTIONS,
} from '../keymap/actions.ts';
import { parseChord } from '../keymap/chords.ts';
import { runGlobalAction } from '../keymap/global-actions.ts';
import { holdUntil } from '../keyboard/held-keys.ts';
import type { KeymapState } from '../keymap/keymap.svelte.ts';
import type { Platform } from '../platform.ts';
import { app } from '../state/app.ts';
import { type FindHandlers, findHandlersOf, setLineTarget, undoHandlerOf } from './editor-commands.ts';
import { monaco } from './monaco.ts';

const { KeyCode, KeyMod } = monaco;

const NAMED_KEY_CODES: Record<string, number> = {
  escape: KeyCode.Escape,
  enter: KeyCode.Enter,
  space: KeyCode.Space,
  backspace: KeyCode.Backspace,
  delete: KeyCode.Delete,
  tab: KeyCode.Tab,
  insert: KeyCode.Insert,
  left: KeyCode.LeftArrow,
  right: KeyCode.RightArrow,
  up: KeyCode.UpArrow,
  down: KeyCode.DownArrow,
  home: KeyCode.Home,
  end: KeyCode.End,
  pageup: KeyCode.PageUp,
  pagedown: KeyCode.PageDown,
  backquote: KeyCode.Backquote,
  slash: KeyCode.Slash,
  backslash: KeyCode.Backslash,
  openbracket: KeyCode.BracketLeft,
  closebracket: KeyCode.BracketRight,
  comma: KeyCode.Comma,
  period: KeyCode.Period,
  minus: KeyCode.Minus,
  equals: KeyCode.Equal,
  semicolon: KeyCode.Semicolon,
  quote: KeyCode.Quote,
  // Beside the left Shift of many keyboards.
  '<': KeyCode.IntlBackslash,
  '>': KeyCode.IntlBackslash,
  '+': KeyCode.NumpadAdd,
  '-': KeyCode.NumpadSubtract,
  '*': KeyCode.NumpadMultiply,
  '/': KeyCode.NumpadDivide,
};

/** By their place on the keyboard, the numbers by which an editor tells keys apart; as they are on a US layout. */
const KEY_NUMBERS: Record<string, number> = {
  Backquote: 192,
  Minus: 189,
  Equal: 187,
  BracketLeft: 219,
  BracketRight: 221,
  Backslash: 220,
  IntlBackslash: 226,
  Semicolon: 186,
  Quote: 222,
  Comma: 188,
  Period: 190,
  Slash: 191,
};

/**
 * An editor numbers the keys of signs by what they print, the keymap by where they are: before an editor sees a chord,
 * it gets the number of its place.
 */
addEventListener(
  'keydown',
  (event) => {
    const number = /^[a-z]$/i.test(event.key) ? undefined : KEY_NUMBERS[event.code];
    const isChord = event.ctrlKey || event.altKey || event.metaKey;
    if (number === undefined || !isChord || !(event.target as Element).closest?.('.monaco-editor')) return;
    Object.defineProperty(event, 'keyCode', { value: number });
  },
  true,
);

/** Tried in this order by an editor of its own accord; the window has its own popups, and no symbols to go to yet. */
const REMOVED = [
  'editor.action.quickCommand',
  'editor.action.quickOutline',
  'editor.action.gotoLine',
  'editor.action.showAccessibilityHelp',
  'editor.action.triggerParameterHints',
  'editor.action.revealDefinition',
  'editor.action.peekDefinition',
  'editor.action.revealDefinitionAside',
  'editor.action.goToImplementation',
  'editor.action.peekImplementation',
  'editor.action.goToReferences',
  'editor.action.referenceSearch.trigger',
  'editor.action.goToTypeDefinition',
  // Its find box is never drawn: these would take the keyboard to where nobody sees it.
  'actions.find',
  'editor.action.startFindReplaceAction',
  'editor.action.nextMatchFindAction',
  'editor.action.previousMatchFindAction',
  'editor.action.nextSelectionMatchFindAction',
  'editor.action.previousSelectionMatchFindAction',
];

const GLOBAL_IN_EDITOR: GlobalActionId[] = [
  'file.saveAll',
  'search.findInPath',
  'file.close',
  'search.goToFile',
  'search.recentFiles',
  'search.findAction',
];

const FIND_COMMANDS: Record<string, keyof FindHandlers> = {
  'editor.find': 'find',
  'editor.replace': 'replace',
  'editor.findNext': 'findNext',
  'editor.findPrevious': 'findPrevious',
};

/** An editor says nothing when it cannot. */
const IN_SOME_LANGUAGES: Record<string, string> = {
  'editor.reformat': 'There is no formatter for this kind of file.',
  'editor.rename': 'Names cannot be changed everywhere at once in this kind of file.',
};

const commandId = (actionId: string) => `tarvik.${actionId}`;
const typingIn = () => monaco.editor.getEditors().find((code) => code.hasTextFocus());

function keyCodeFor(token: string): number | undefined {
  const number = /^f(\d{1,2})$/.exec(token)?.[1];
  if (number) return +number >= 1 && +number <= 24 ? KeyCode.F1 + +number - 1 : undefined;
  if (/^[a-z]$/.test(token)) return KeyCode.KeyA + token.charCodeAt(0) - 'a'.charCodeAt(0);
  if (/^\d$/.test(token)) return KeyCode.Digit0 + +token;
  return NAMED_KEY_CODES[token];
}

/** None for keys that editors do not know. */
function chordToKeybinding(chord: string, platform: Platform): number | undefined {
  const { ctrl, alt, shift, meta, key } = parseChord(chord);
  const code = keyCodeFor(key);
  if (code === undefined) return undefined;
  // "CtrlCmd" is Command on macOS and Control elsewhere; the other of the two is "WinCtrl".
  const [primary, other] = platform === 'mac' ? [meta, ctrl] : [ctrl, meta];
  return (
    (shift ? KeyMod.Shift : 0) |
    (alt ? KeyMod.Alt : 0) |
    (primary ? KeyMod.CtrlCmd : 0) |
    (other ? KeyMod.WinCtrl : 0) |
    code
  );
}

const nextFocus = () => new Promise((resolve) => addEventListener('focusin', resolve, { once: true }));

/** The field for a new name comes some time after it was asked for, and its work ends if the text changes meanwhile. */
async function leadThroughName(done: Promise<void>): Promise<void> {
  await holdUntil(Promise.race([nextFocus(), done]));
  await Promise.race([nextFocus(), done]);
  await holdUntil(done);
}

for (const [actionId, handler] of Object.entries(FIND_COMMANDS)) {
  monaco.editor.addCommand({ id: commandId(actionId), run: () => findHandlersOf(typingIn())?.[handler]() });
}
for (const [actionId, refusal] of Object.entries(IN_SOME_LANGUAGES)) {
  monaco.editor.addCommand({
    id: commandId(actionId),
    run() {
      const code = typingIn();
      const { editorCommand } = EDITOR_ACTIONS.find(({ id }) => id === actionId)!;
      const own = code?.getAction(editorCommand!);
      if (!own?.isSupported()) return code && app.notice.refuse(refusal);
      const done = own.run();
      if (actionId === 'editor.rename') void leadThroughName(done);
    },
  });
}
for (const id of GLOBAL_IN_EDITOR) {
  monaco.editor.addCommand({
    id: commandId(id),
    // The popup's preview is an editor too.
    run: () => (!app.search.findPopupOpen || id === 'search.findInPath') && runGlobalAction(id),
  });
}
monaco.editor.addCommand({ id: commandId('edit.undo'), run: () => undoHandlerOf(typingIn())?.() });
monaco.editor.addCommand({
  id: commandId('editor.gotoLine'),
  run() {
    const code = typingIn();
    setLineTarget(code);
    if (code) app.search.openPalette('line');
  },
});

export function keybindingRules(keymap: KeymapState): editor.IKeybindingRule[] {
  const bind = (
    action: ActionDefinition,
    command: string | null = commandId(action.id),
    chords = keymap.chords(action),
  ) =>
    chords.flatMap((chord) => {
      const keybinding = chordToKeybinding(chord, keymap.platform);
      return keybinding === undefined ? [] : [{ keybinding, command }];
    });
  // The editor has uses of its own for many keys of the window; only its undo stays.
  const leftToWindow = GLOBAL_ACTIONS.filter((action) => action.id !== 'edit.undo');
  const editorRules = (isRebound: boolean) =>
    EDITOR_ACTIONS.filter(
      (action) => !PAUSED_EDITOR_ACTIONS.has(action.id) && keymap.rebound(action) === isRebound,
    ).flatMap((action) => bind(action, action.id in IN_SOME_LANGUAGES ? undefined : action.editorCommand));
  // Taken off an action, a key does not go on by the editor's own bindings: neither with that action nor another.
  const changed = EDITOR_ACTIONS.filter((action) => keymap.rebound(action));
  return [
    ...changed.flatMap(({ editorCommand }) => (editorCommand ? [{ keybinding: 0, command: `-${editorCommand}` }] : [])),
    ...changed.flatMap((action) => bind(action, null, keymap.defaults(action))),
    // The last rule for a key wins: what the person chose comes after what was there.
    ...leftToWindow.flatMap((action) => bind(action, null)),
    ...editorRules(false),
    ...leftToWindow.filter((action) => keymap.rebound(action)).flatMap((action) => bind(action, null)),
    ...editorRules(true),
    // Of two with one key the window runs the first, and so does the editor: its last rule is that of the first.
    ...GLOBAL_ACTIONS.filter((action) => GLOBAL_IN_EDITOR.includes(action.id))
      .reverse()
      .flatMap((action) => bind(action)),
    // In a side of a diff that nobody types into, the arrows beside it are taken back, and nothing else.
    ...GLOBAL_ACTIONS.filter((action) => action.id === 'edit.undo').flatMap((action) =>
      bind(action).map((rule) => ({ ...rule, when: 'editorReadonly && isInDiffEditor' })),
    ),
    ...REMOVED.map((command) => ({ keybinding: 0, command: `-${command}` })),
  ];
}
