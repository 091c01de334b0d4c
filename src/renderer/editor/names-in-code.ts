/**
 * The colours of names. The editor's own descriptions of languages know keywords and types: what is called looks like any
 * other name there, and `data` or `get` like a keyword wherever it stands.
 */
import type { languages } from 'monaco-editor';

interface Described {
  load(): Promise<{ language: languages.IMonarchLanguage }>;
  /** The part of the description that reads names. */
  part: string;
  /** Words that are keywords only before another word: `data class`, but `val data: List`. */
  modest?: string;
}

const LANGUAGES: Record<string, Described> = {
  kotlin: {
    load: () => import('monaco-editor/languages/definitions/kotlin/kotlin.js'),
    part: 'root',
    modest:
      'actual|annotation|companion|data|delegate|dynamic|expect|external|field|file|final|infix|inline|inner|internal|it|open|operator|out|param|property|receiver|sealed|setparam|suspend|where',
  },
  java: { load: () => import('monaco-editor/languages/definitions/java/java.js'), part: 'root' },
  swift: { load: () => import('monaco-editor/languages/definitions/swift/swift.js'), part: 'root' },
  dart: {
    load: () => import('monaco-editor/languages/definitions/dart/dart.js'),
    part: 'common',
    modest: 'factory|get|hide|library|mixin|on|operator|part|set|show',
  },
  ...Object.fromEntries(
    ['javascript', 'typescript'].map((id) => [
      id,
      {
        load: () =>
          id === 'javascript'
            ? import('monaco-editor/languages/definitions/javascript/javascript.js')
            : import('monaco-editor/languages/definitions/typescript/typescript.js'),
        part: 'common',
        modest: 'as|async|declare|from|get|global|is|module|namespace|of|out|require|set|type',
      },
    ]),
  ),
};

/** A name, and what shows that it is called. */
const NAME = '[a-z_$][\\w$]*';
const CALL = '(?=(?:<[^<>()]*>)?\\()';

function rulesFor(modest?: string): languages.IMonarchLanguageRule[] {
  return [
    // A member is no keyword, whatever it is called.
    [new RegExp(`(\\.)(${NAME})${CALL}`), ['delimiter', 'function']],
    [new RegExp(`(\\.)(${NAME})`), ['delimiter', 'identifier']],
    ...(modest
      ? ([
          [new RegExp(`(?:${modest})${CALL}`), 'function'],
          [new RegExp(`(?:${modest})\\b(?!\\s+[\\w$'"\`{(*@[])`), 'identifier'],
        ] satisfies languages.IMonarchLanguageRule[])
      : []),
    [new RegExp(`${NAME}${CALL}`), { cases: { '@keywords': 'keyword', '@default': 'function' } }],
  ];
}

export function colourNames({ registerTokensProviderFactory }: typeof languages): void {
  for (const [id, { load, part, modest }] of Object.entries(LANGUAGES)) {
    registerTokensProviderFactory(id, {
      async create() {
        const { language } = await load();
        const tokenizer = language.tokenizer as Record<string, languages.IMonarchLanguageRule[]>;
        return { ...language, tokenizer: { ...tokenizer, [part]: [...rulesFor(modest), ...tokenizer[part]!] } };
      },
    });
  }
}
