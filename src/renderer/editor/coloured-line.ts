import type { editor } from 'monaco-editor';

/** Some text and the class that gives it its colour. */
export type Piece = [text: string, colour: string];

/** A line as the code editor draws it in that language; the editor itself is loaded for it. */
export async function colouredLine(text: string, language: string): Promise<Piece[]> {
  const { monaco } = await import('./monaco.ts');
  return piecesOf(monaco.editor, text, language);
}

async function piecesOf(code: typeof editor, text: string, language: string): Promise<Piece[]> {
  const drawn = document.createElement('template');
  // A tab would become several blanks, and every place behind it another.
  drawn.innerHTML = await code.colorize(text.replaceAll('\t', ' '), language, {});
  let at = 0;
  return [...drawn.content.querySelectorAll<HTMLElement>('span > span, span[class^=mtk]')].map((span) => {
    const from = at;
    at += span.textContent!.length;
    return [text.slice(from, at), span.className];
  });
}
