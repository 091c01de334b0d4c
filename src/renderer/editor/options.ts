import type { editor } from 'monaco-editor';

/** What every code editor of the window starts from: plain text, and nothing that pops up unasked. */
export const EDITOR_OPTIONS: editor.IStandaloneEditorConstructionOptions = {
  // A text area takes the input: what the browser does with one, it does here too.
  editContext: false,
  automaticLayout: true,
  'semanticHighlighting.enabled': true,

  fontFamily: 'JetBrains Mono, SF Mono, ui-monospace, Menlo, monospace',
  fontSize: 13,
  lineHeight: 1.55,
  letterSpacing: 0.2,
  tabSize: 2,
  autoIndent: 'full',
  padding: { top: 12, bottom: 12 },
  lineNumbersMinChars: 3,
  glyphMargin: false,
  folding: true,
  renderLineHighlight: 'line',
  // A setting of texts, which go by its whole name.
  ...{ 'bracketPairColorization.enabled': false },
  guides: { indentation: true, bracketPairs: false },

  minimap: { enabled: false },
  overviewRulerLanes: 0,
  overviewRulerBorder: false,
  hideCursorInOverviewRuler: true,
  scrollbar: { verticalScrollbarSize: 8, horizontalScrollbarSize: 8, useShadows: false },
  scrollBeyondLastLine: false,
  smoothScrolling: true,
  // Every caret of the window has the same clock.
  cursorBlinking: 'solid',
  cursorSmoothCaretAnimation: 'off',

  // They are part of the text: taking them out would change a file that nobody edited.
  unusualLineTerminators: 'off',
  unicodeHighlight: { ambiguousCharacters: false, invisibleCharacters: false, nonBasicASCII: false },

  // The window draws its own menu. What the editor lets hang over its edge is not cut off there.
  contextmenu: false,
  fixedOverflowWidgets: true,
  // The list places its rows by these numbers.
  suggestLineHeight: 28,
  suggestFontSize: 13,
  suggest: { showIcons: true, showStatusBar: false, selectionMode: 'always', insertMode: 'insert' },
  suggestSelection: 'first',
  // The word that already stands there is no suggestion: Enter goes to the next line.
  acceptSuggestionOnEnter: 'smart',
  parameterHints: { enabled: false },
  lightbulb: { enabled: 'off' as editor.ShowLightbulbIconMode },
  inlayHints: { enabled: 'off' },
  codeLens: false,
  colorDecorators: false,
  defaultColorDecorators: 'never',
  links: false,
  pasteAs: { enabled: false, showPasteSelector: 'never' },
  dropIntoEditor: { enabled: true, showDropSelector: 'never' },
};
