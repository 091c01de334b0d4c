/** What all code editors take from the window as it changes. */
import { keymap } from '../keymap/keymap.svelte.ts';
import { app } from '../state/app.ts';
import { keybindingRules } from './editor-keymap.ts';
import { monaco, setEditorTheme } from './monaco.ts';

// Editors come and go with their panes; these stay as long as the page.
$effect.root(() => {
  $effect(() => setEditorTheme(app.settings.theme));
  $effect(() => {
    const installed = monaco.editor.addKeybindingRules(keybindingRules(keymap));
    return () => installed.dispose();
  });
});
