import './components/second-press.ts';
import './keyboard/held-down.ts';
import './keyboard/undo-in-place.ts';
import { mount } from 'svelte';
import App from './App.svelte';
import { blinkCaret } from './caret-blink.ts';
import { tellCutTexts } from './components/cut-texts.ts';
import { usePrintedKeys } from './keymap/chords.ts';
import { loadEditor } from './editor/load-editor.ts';
import { showScrollbarsWhileScrolling } from './scroll-marks.ts';
import { app } from './state/app.ts';
import './style/style.css';
import { installBoxFont } from './terminals/install-box-font.ts';

const FACES = ['Inter', '"JetBrains Mono"'].flatMap((family) =>
  [400, 500, 600].map((weight) => `${weight} 13px ${family}`),
);

showScrollbarsWhileScrolling();
blinkCaret();
tellCutTexts();

// A file that was left in front is what one waits for. It comes while the rest of the window gets ready.
for (const file of app.moves.firstFiles) {
  void loadEditor();
  void app.documents.ensureTab(file);
}

// Folder and shells are on their way while the window is drawn.
void app.moves.restoreLast().finally(() => app.agentRequests.answer());

/** Not every browser says what its keyboard prints. */
const { keyboard } = navigator as { keyboard?: { getLayoutMap(): Promise<ReadonlyMap<string, string>> } };
const keys = keyboard?.getLayoutMap().then(usePrintedKeys, () => {});

// Text measured before its font is there would jump. A face that fails keeps nobody waiting.
await Promise.all([keys, installBoxFont(), ...FACES.map((face) => document.fonts.load(face))]).catch(() => {});
mount(App, { target: document.getElementById('app')! });
// What the window began with; from here on the sections draw themselves.
document.getElementById('sketch')?.remove();
