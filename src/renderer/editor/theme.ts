/** The colours of code, muted, so that the window's one accent stays the most noticeable colour on screen. */
import type { editor } from 'monaco-editor';

type Theme = 'dark' | 'light';
/** In the dark theme and in the light one. */
type Pair = [dark: string, light: string];

const ACCENT: Pair = ['#6582da', '#4966c8'];
const CLEAR: Pair = ['#00000000', '#00000000'];
/** The surface of the sections around the editor; they change together. */
const SURFACE: Pair = ['#18191c', '#fcfcfd'];
const TEXT: Pair = ['#c5c8ce', '#34373d'];
const LINE: Pair = ['#282a2e', '#e6e8ec'];
const POPUP: Pair = ['#282a2e', '#ffffff'];
const POPUP_EDGE: Pair = ['#3d4046', '#dcdfe4'];
const STRING: Pair = ['#8fc58a', '#326d3c'];
const KEYWORD: Pair = ['#e29071', '#9e4728'];
const SIGN: Pair = ['#b7bbc2', '#5c616a'];
const CONSTANT: Pair = ['#c89ad8', '#7e4b9c'];
const NUMBER: Pair = ['#d8a46a', '#8c5418'];
const FUNCTION: Pair = ['#7fb0d8', '#2e639b'];
const TAG: Pair = ['#d8b36a', '#805a16'];

// They reach 4.5:1 also on the changed words of a diff and on a conflict.
const TOKENS: Record<string, Pair> = {
  comment: ['#989ea7', '#5c6067'],
  string: STRING,
  number: NUMBER,
  constant: CONSTANT,
  'constant.language': KEYWORD,
  keyword: KEYWORD,
  operator: SIGN,
  delimiter: SIGN,
  type: TEXT,
  'type.identifier': TEXT,
  function: FUNCTION,
  variable: TEXT,
  'variable.parameter': TEXT,
  'variable.predefined': CONSTANT,
  tag: TAG,
  'attribute.name': ['#aeb4bc', '#5c616a'],
  'attribute.value': STRING,
  annotation: ['#b8aa6e', '#6e6129'],
  invalid: ['#ed8888', '#ab3a3a'],
  // What the editor's own themes colour by longer names: those would win over the ones above.
  'number.hex': NUMBER,
  regexp: STRING,
  'string.sql': STRING,
  'string.html': STRING,
  'string.yaml': STRING,
  'string.value.json': STRING,
  key: FUNCTION,
  'string.key.json': FUNCTION,
  'keyword.json': KEYWORD,
  'keyword.flow': KEYWORD,
  'keyword.flow.scss': KEYWORD,
  'predefined.sql': FUNCTION,
  'operator.sql': SIGN,
  'operator.scss': SIGN,
  'operator.swift': SIGN,
  'delimiter.html': SIGN,
  'delimiter.xml': SIGN,
  'attribute.value.html': STRING,
  'attribute.value.xml': STRING,
  'attribute.value.number': NUMBER,
  'attribute.value.unit': NUMBER,
  'attribute.value.number.css': NUMBER,
  'attribute.value.unit.css': NUMBER,
  'attribute.value.hex.css': NUMBER,
  'tag.id.pug': TAG,
  'tag.class.pug': TAG,
  metatag: TAG,
  'metatag.html': TAG,
  'metatag.xml': TAG,
  'metatag.content.html': STRING,
  'meta.tag': TAG,
  'meta.scss': TAG,
};

// A changed line is painted over its selection: the colours of a diff let it through.
const ADDED_LINE: Pair = ['#2c8a3726', '#2e8a4b14'];
const REMOVED_LINE: Pair = ['#902d2926', '#c9444414'];

const COLORS: Record<string, Pair> = {
  'editor.background': SURFACE,
  'editor.foreground': TEXT,
  'editorLineNumber.foreground': ['#6e737b', '#858b95'],
  'editorLineNumber.activeForeground': ['#a8adb5', '#525760'],
  'editorCursor.foreground': TEXT,
  'editor.selectionBackground': ['#ffffff1f', `${ACCENT[1]}38`],
  'editor.inactiveSelectionBackground': ['#ffffff14', '#18213a17'],
  'editor.selectionHighlightBackground': ['#ffffff0f', '#0000000a'],
  'editor.wordHighlightBackground': ['#ffffff12', '#0000000d'],
  'editor.wordHighlightStrongBackground': ['#ffffff12', '#0000000d'],
  'editor.wordHighlightTextBackground': ['#ffffff12', '#0000000d'],
  'editor.lineHighlightBackground': ['#ffffff06', '#00000005'],
  'editor.lineHighlightBorder': CLEAR,
  'editorIndentGuide.background1': LINE,
  'editorIndentGuide.activeBackground1': ['#3d4046', '#cacfd6'],
  'editorWhitespace.foreground': ['#32343a', '#dcdfe4'],
  'editorBracketMatch.background': ['#ffffff12', '#00000012'],
  'editorBracketMatch.border': CLEAR,
  'editorGutter.background': SURFACE,
  'editorWidget.background': POPUP,
  'editorWidget.border': POPUP_EDGE,
  'editorSuggestWidget.background': POPUP,
  'editorSuggestWidget.border': POPUP_EDGE,
  'editorSuggestWidget.foreground': TEXT,
  'editorSuggestWidget.selectedBackground': ['#ffffff1f', '#00000012'],
  'editorSuggestWidget.selectedForeground': ['#e2e4e8', '#1b1d21'],
  'editorSuggestWidget.highlightForeground': ACCENT,
  'editorSuggestWidget.focusHighlightForeground': ACCENT,
  'editorHoverWidget.background': POPUP,
  'editorHoverWidget.border': POPUP_EDGE,
  'widget.shadow': ['#00000059', '#0000001f'],
  'scrollbar.shadow': CLEAR,
  'scrollbarSlider.background': ['#3d404699', '#cacfd699'],
  'scrollbarSlider.hoverBackground': ['#555960cc', '#a9afb8cc'],
  'scrollbarSlider.activeBackground': ['#6e737b', '#858b95'],
  'editorOverviewRuler.border': CLEAR,
  'diffEditor.border': LINE,
  'diffEditor.insertedLineBackground': ADDED_LINE,
  'diffEditor.insertedTextBackground': ['#4f9d6326', '#2e8a4b24'],
  'diffEditor.removedLineBackground': REMOVED_LINE,
  'diffEditor.removedTextBackground': ['#b94a4a38', '#c9444424'],
  'diffEditorGutter.insertedLineBackground': ADDED_LINE,
  'diffEditorGutter.removedLineBackground': REMOVED_LINE,
  'diffEditorOverview.insertedForeground': ['#4f9d63', '#56a46a'],
  'diffEditorOverview.removedForeground': ['#b94a4a', '#dc7474'],
  'diffEditor.diagonalFill': ['#282a2e66', '#e6e8ec99'],
};

export const themeName = (theme: Theme) => `tarvik-${theme}`;

export function editorTheme(theme: Theme): editor.IStandaloneThemeData {
  const pick = ([dark, light]: Pair) => (theme === 'dark' ? dark : light);
  const digits = (pair: Pair) => pick(pair).slice(1);
  const rules = Object.entries(TOKENS).map(([token, pair]) => ({
    token,
    foreground: digits(pair),
    ...(token === 'comment' && { fontStyle: 'italic' }),
  }));
  return {
    base: theme === 'dark' ? 'vs-dark' : 'vs',
    inherit: true,
    rules: [{ token: '', foreground: digits(TEXT), background: digits(SURFACE) }, ...rules],
    colors: Object.fromEntries(Object.entries(COLORS).map(([id, pair]) => [id, pick(pair)])),
  };
}
