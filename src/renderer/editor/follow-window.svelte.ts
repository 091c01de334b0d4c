/** What all code editors take from the window as it changes. */
import { keymap } from '../keymap/keymap.svelte.ts';
import { app } from '../state/app.ts';
import { keybindingRules } from './editor-keymap.ts';
import { monaco, setEditorTheme } from './monaco.ts';

// For a system that gives all colours the editor takes a theme of its own, and afterwards a plain one.
matchMedia('(forced-colors: active)').addEventListener('change', ({ matches }) => {
  if (!matches) setEditorTheme(app.settings.theme);
});

// Editors come and go with their panes; these stay as long as the page.
$effect.root(() => {
  $effect(() => setEditorTheme(app.settings.theme));
  $effect(() => {
    const installed = monaco.editor.addKeybindingRules(keybindingRules(keymap));
    return () => installed.dispose();
  });
});
