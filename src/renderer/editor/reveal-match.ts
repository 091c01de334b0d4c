import type { editor, IRange } from 'monaco-editor';
import { monaco } from './monaco.ts';

const { Immediate } = monaco.editor.ScrollType;

/**
 * Shows what was found, and the beginning of its line where both have room: from wherever the text is scrolled to,
 * the editor itself would go no further than to the match.
 */
export function revealMatch(code: editor.ICodeEditor, range: IRange): void {
  code.setScrollLeft(0, Immediate);
  code.revealRangeInCenter(range, Immediate);
}

/** As `revealMatch`, for who goes from one to the next: the lines stay where they are while it is among them. */
export function revealNextMatch(code: editor.ICodeEditor, range: IRange): void {
  code.setScrollLeft(0, Immediate);
  code.revealRangeInCenterIfOutsideViewport(range, Immediate);
}
