/**
 * The code editor itself, set up once before anything is made with it. It is large: only what is loaded with the
 * first file imports this module.
 */
import * as monaco from 'monaco-editor';
import EditorWorker from 'monaco-editor/editor/editor.worker.js?worker';
import CssWorker from 'monaco-editor/language/css/css.worker.js?worker';
import HtmlWorker from 'monaco-editor/language/html/html.worker.js?worker';
import JsonWorker from 'monaco-editor/language/json/json.worker.js?worker';
import { StandaloneServices } from 'monaco-editor/editor/standalone/browser/standaloneServices.js';
import TypeScriptWorker from 'monaco-editor/language/typescript/ts.worker.js?worker';
import './code.css';
import { takeDroppedText } from './dropped-text.ts';
import { allowJsonComments } from './json-comments.ts';
import { colourNames } from './names-in-code.ts';
import { modelResolver, opener } from './other-files.ts';
import { editorTheme, themeName } from './theme.ts';
import { tokenizeBeforeTyping } from './tokens.ts';

const WORKERS: Record<string, typeof EditorWorker> = {
  json: JsonWorker,
  css: CssWorker,
  scss: CssWorker,
  less: CssWorker,
  html: HtmlWorker,
  handlebars: HtmlWorker,
  razor: HtmlWorker,
  typescript: TypeScriptWorker,
  javascript: TypeScriptWorker,
};

self.MonacoEnvironment = { getWorker: (_, label) => new (WORKERS[label] ?? EditorWorker)({ name: label }) };

// Before anything else of the editor is used.
StandaloneServices.initialize({ textModelService: modelResolver });
monaco.editor.registerEditorOpener(opener);
takeDroppedText();

/** All editors of the page change with it. */
export function setEditorTheme(theme: 'dark' | 'light'): void {
  monaco.editor.defineTheme(themeName(theme), editorTheme(theme));
  monaco.editor.setTheme(themeName(theme));
}

const { css, html, json, typescript } = monaco;
// Symbols only serve the editor's sticky lines, and reading them all at each pause holds up typing in a large file.
const quiet = { hovers: false, colors: false, documentSymbols: false };
for (const language of [css.cssDefaults, css.scssDefaults, css.lessDefaults]) {
  language.setModeConfiguration({ ...language.modeConfiguration, ...quiet });
}
for (const language of [html.htmlDefaults, html.handlebarDefaults, html.razorDefaults]) {
  language.setModeConfiguration({ ...language.modeConfiguration, ...quiet });
}
json.jsonDefaults.setModeConfiguration({ ...json.jsonDefaults.modeConfiguration, ...quiet });
allowJsonComments(monaco);
for (const language of [typescript.typescriptDefaults, typescript.javascriptDefaults]) {
  // Without a project's settings and packages its service would be wrong more often than right.
  language.setModeConfiguration({});
  language.setDiagnosticsOptions({ noSemanticValidation: true, noSyntaxValidation: true });
}

colourNames(monaco.languages);

for (const language of ['typescript', 'javascript']) {
  // Without them a line after an empty one begins at the edge, whatever it stands in.
  monaco.languages.setLanguageConfiguration(language, {
    indentationRules: {
      increaseIndentPattern: /[{([][^})\]'"`]*$/,
      decreaseIndentPattern: /^\s*[})\]]/,
      // The lines of a comment stand one blank further in.
      unIndentedLinePattern: /^\s+\*([\s/]|$)/,
    },
  });
}

monaco.editor.onDidCreateEditor(tokenizeBeforeTyping);

/** In these one writes sentences: a word that comes up by itself would take the Enter at the end of a line. */
const PROSE = ['markdown', 'plaintext', 'restructuredtext'];
const OF_CODE = { other: true, comments: false, strings: false };
/** From so many letters on the bracket beside the caret is not matched: that would read the whole text at each pause. */
const LONG = 1_500_000;
monaco.editor.onDidCreateEditor((code) => {
  const follow = () => {
    const model = code.getModel();
    code.updateOptions({
      quickSuggestions: !PROSE.includes(model?.getLanguageId() ?? '') && OF_CODE,
      matchBrackets: (model?.getValueLength() ?? 0) > LONG ? 'never' : 'always',
    });
  };
  code.onDidChangeModel(follow);
  code.onDidChangeModelLanguage(follow);
});

/** What typing scrolls jumps: each letter at the end of a long line would move the text for seven frames. */
monaco.editor.onDidCreateEditor((code) => {
  let smooth = true;
  const follow = (event: Event) => {
    const types = event instanceof KeyboardEvent && event.key.length === 1 && !event.ctrlKey && !event.metaKey;
    if (smooth !== types) return;
    smooth = !types;
    code.updateOptions({ smoothScrolling: smooth });
  };
  for (const event of ['keydown', 'pointerdown', 'wheel']) {
    code.getContainerDomNode().addEventListener(event, follow, { capture: true, passive: true });
  }
});

// Of a picture the editor would paste the name that the browser gives it.
addEventListener(
  'paste',
  (event) => {
    const { files, types } = event.clipboardData ?? new DataTransfer();
    const isPicture = files.length > 0 && [...files].every(({ type }) => type.startsWith('image/'));
    if (!isPicture || types.includes('text/plain')) return;
    if (!(event.target instanceof Element && event.target.closest('.monaco-editor'))) return;
    event.preventDefault();
    event.stopPropagation();
  },
  true,
);

setEditorTheme('dark');

export { monaco };
