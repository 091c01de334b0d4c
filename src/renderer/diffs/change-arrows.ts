import type { editor, IDisposable } from 'monaco-editor';
import { monaco } from '../editor/monaco.ts';
import { arrowLine, type LineChange, type Side } from './take-change.ts';

/** What each arrow beside a change does, in words; a diff without one has no such arrow. */
interface ArrowLabels {
  /** Carries the left side's lines to the right. */
  takeLeft?: string;
  /** Carries the right side's lines to the left. */
  takeRight?: string;
}

/** @param knowsFile whether the working file can be written: only then a change of it can be reverted */
export function arrowLabels(source: string, knowsFile: boolean): ArrowLabels {
  if (source === 'staged') return { takeLeft: 'Unstage change' };
  if (source === 'work') return { takeRight: 'Stage change', ...(knowsFile && { takeLeft: 'Revert change' }) };
  return {};
}

/** The arrows in the margin between the two sides: pressing one carries its change across. */
export class ChangeArrows {
  readonly any: boolean;
  #drawn: editor.IEditorDecorationsCollection;
  #changes: readonly LineChange[] = [];
  #press: IDisposable;

  constructor(
    code: editor.ICodeEditor,
    private labels: ArrowLabels,
    take: (change: LineChange, toward: Side) => void,
  ) {
    this.any = Boolean(labels.takeLeft ?? labels.takeRight);
    this.#drawn = code.createDecorationsCollection();
    this.#press = code.onMouseDown(({ event, target }) => {
      if (target.type !== monaco.editor.MouseTargetType.GUTTER_GLYPH_MARGIN) return;
      const change = this.#changes.find((one) => arrowLine(one) === target.position.lineNumber);
      if (!change) return;
      event.preventDefault();
      take(change, this.#towardAt(target.detail.glyphMarginLane));
    });
  }

  /** @param changes none where the sides do not stand beside each other */
  draw(changes: readonly LineChange[]): void {
    this.#changes = this.any ? changes : [];
    this.#drawn.set(this.#changes.flatMap((change) => this.#arrowsOf(change)));
  }

  dispose(): void {
    this.#press.dispose();
    this.#drawn.clear();
  }

  get #rightLane(): editor.GlyphMarginLane {
    const { Center, Left } = monaco.editor.GlyphMarginLane;
    return this.labels.takeLeft ? Center : Left;
  }

  #towardAt(lane: editor.GlyphMarginLane | undefined): Side {
    const { takeLeft, takeRight } = this.labels;
    if (takeLeft && takeRight) return lane === this.#rightLane ? 'original' : 'modified';
    return takeLeft ? 'modified' : 'original';
  }

  #arrowsOf(change: LineChange): editor.IModelDeltaDecoration[] {
    const line = arrowLine(change);
    const arrow = (label: string, name: string, position: editor.GlyphMarginLane) => ({
      range: new monaco.Range(line, 1, line, 1),
      options: {
        glyphMarginClassName: `tarvik-diff-arrow tarvik-diff-take-${name}`,
        glyphMarginHoverMessage: { value: label },
        glyphMargin: { position },
      },
    });
    const { takeLeft, takeRight } = this.labels;
    return [
      ...(takeLeft ? [arrow(takeLeft, 'left', monaco.editor.GlyphMarginLane.Left)] : []),
      ...(takeRight ? [arrow(takeRight, 'right', this.#rightLane)] : []),
    ];
  }
}
