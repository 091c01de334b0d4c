import type { editor } from 'monaco-editor';
import { plainText } from '../../shared/disk-form.ts';
import { monaco } from '../editor/monaco.ts';
import { EDITOR_OPTIONS } from '../editor/options.ts';
import type { ConflictRegion } from './conflicts.ts';
import type { Lines, SidePlaces } from './side-places.ts';

export const SIDES = ['ours', 'theirs'] as const;
export type SideName = (typeof SIDES)[number];

type Code = editor.IStandaloneCodeEditor;

const SIDE_OPTIONS: editor.IStandaloneEditorConstructionOptions = {
  readOnly: true,
  fontSize: 12,
  lineHeight: 18,
  // A side is narrow, and what is cut off cannot be decided about.
  wordWrap: 'on',
  tabFocusMode: true,
  folding: false,
  guides: { indentation: false, bracketPairs: false },
  padding: { top: 0, bottom: 0 },
  renderLineHighlight: 'none',
  occurrencesHighlight: 'off',
  // The result scrolls for all three.
  scrollbar: { ...EDITOR_OPTIONS.scrollbar, vertical: 'hidden', handleMouseWheel: false },
};

const ARIA_LABELS: Record<SideName | 'result', string> = {
  ours: 'Left side',
  theirs: 'Right side',
  result: 'Result of the merge',
};

/** Shown of a side around its half of the conflict: one above it, two below. */
const CONTEXT_LINES = 3;
/** An editor of so few lines shows nothing beside a conflict that is longer. */
const LOW_LINES = 6;

/** The three editors of a merge. The sides show the place that the result shows, and all three every conflict. */
export class MergePanes {
  readonly result: Code;
  readonly sides: Record<SideName, Code>;
  #marks: Map<Code, editor.IEditorDecorationsCollection>;
  #regions: readonly ConflictRegion[] = [];
  #current = 0;
  /** Of the result, as it was laid out last. */
  #height = 0;

  constructor(
    private frame: HTMLElement,
    hosts: Record<SideName | 'result', HTMLElement>,
    texts: Record<SideName | 'result', string>,
    language: string,
    private places: () => Record<SideName, SidePlaces>,
  ) {
    const make = (name: SideName | 'result', options: editor.IStandaloneEditorConstructionOptions = {}) => {
      const model = monaco.editor.createModel(plainText(texts[name]), language);
      return monaco.editor.create(hosts[name], {
        ...EDITOR_OPTIONS,
        // Lines that stay in sight would cover the conflict.
        stickyScroll: { enabled: false },
        // The edge of a conflict is no part of the number.
        lineNumbersMinChars: Math.max(3, String(model.getLineCount()).length + 1),
        ariaLabel: ARIA_LABELS[name],
        ...options,
        model,
      });
    };
    this.result = make('result');
    leadOnAfterEscape(this.result);
    this.sides = { ours: make('ours', SIDE_OPTIONS), theirs: make('theirs', SIDE_OPTIONS) };
    this.#marks = new Map(this.#all.map((code) => [code, code.createDecorationsCollection()]));
    this.result.onDidScrollChange(({ scrollTopChanged }) => scrollTopChanged && this.align());
    this.result.onDidLayoutChange(({ height }) => {
      const before = this.#height;
      this.#height = height;
      if (height < before) this.#keepInView(before);
    });
    for (const code of this.#all) code.onDidLayoutChange(() => this.#fit());
    for (const side of SIDES) hosts[side].addEventListener('wheel', (event) => scrollBy(this.result, event));
  }

  get #all(): Code[] {
    return [this.result, this.sides.ours, this.sides.theirs];
  }

  dispose(): void {
    for (const code of this.#all) {
      const model = code.getModel();
      code.dispose();
      model?.dispose();
    }
  }

  /** Marks the conflicts; `current` is the one in question. */
  mark(regions: readonly ConflictRegion[], current: number): void {
    this.#regions = regions;
    this.#current = current;
    const markers = regions.flatMap((region) => region.markers);
    this.#marks.get(this.result)!.set([
      ...regions.map((region, at) => shade(linesOf(region), at === current)),
      ...markers.map((line) => ({
        range: new monaco.Range(line + 1, 1, line + 1, Infinity),
        options: { inlineClassName: 'tarvik-conflict-marker' },
      })),
    ]);
    const places = this.places();
    for (const side of SIDES) {
      this.#marks.get(this.sides[side])!.set(places[side].halves.map((half, at) => shade(half, at === current)));
    }
    this.#fit();
  }

  /** Brings the conflict in question into view, on all sides. */
  reveal(): void {
    const region = this.#regions[this.#current];
    if (!region) return;
    for (const code of this.#all) code.layout();
    const { top, height } = span(this.result, linesOf(region));
    const spare = this.result.getLayoutInfo().height - height;
    this.result.setScrollTop(
      top - (spare > 0 ? spare / 2 : roomAround(this.result)),
      monaco.editor.ScrollType.Immediate,
    );
    this.result.setPosition({ lineNumber: region.startLine + 1, column: 1 });
    this.align();
  }

  /** Whether at least a line of it can be read. */
  isInView(region: ConflictRegion): boolean {
    return this.#wasInView(linesOf(region), this.result.getLayoutInfo().height);
  }

  #wasInView(lines: Lines, room: number): boolean {
    const { top, height } = span(this.result, lines);
    const line = lineHeight(this.result);
    const seen = this.result.getScrollTop();
    return top + height - line >= seen && top + line <= seen + room;
  }

  /**
   * A panel that opens below takes the lower part of the result: what one decides there, and above all what one writes,
   * moves up with the edge.
   */
  #keepInView(before: number): void {
    const region = this.#regions[this.#current];
    const cursor = this.result.getPosition()!.lineNumber;
    const inQuestion = [...(region ? [linesOf(region)] : []), { start: cursor - 1, end: cursor }];
    for (const lines of inQuestion.filter((lines) => this.#wasInView(lines, before))) {
      const { top, height } = span(this.result, lines);
      const seen = this.result.getScrollTop();
      // Where it is longer than its room, from its first line on.
      const needed = Math.min(top, top + height - this.#height);
      if (needed > seen) this.result.setScrollTop(needed, monaco.editor.ScrollType.Immediate);
    }
  }

  /** Brings the sides to where the result is. */
  align(): void {
    const places = this.places();
    const region = this.#regions[this.#current];
    const isInView = region && this.isInView(region);
    for (const side of SIDES) {
      const half = places[side].halves[this.#current];
      const top =
        isInView && half ? this.#besideConflict(this.sides[side], region, half) : this.#besideMiddle(side, places);
      this.sides[side].setScrollTop(top, monaco.editor.ScrollType.Immediate);
    }
  }

  #besideConflict(code: Code, region: ConflictRegion, half: Lines): number {
    const room = code.getLayoutInfo().height;
    const view = this.result.getLayoutInfo().height;
    const line = lineHeight(code);
    const whole = span(this.result, linesOf(region));
    const part = span(code, half);
    const above = whole.top - this.result.getScrollTop();
    const spare = room - part.height;
    // In columns of one height both begin at the same one, if all of it can be read there.
    if (spare >= line) return part.top - (room === view ? Math.min(Math.max(above, line), spare) : line);
    // One that is longer than its room goes along, from its first line to its last.
    const around = roomAround(code);
    const read = Math.min(Math.max(-above / Math.max(1, whole.height - view), 0), 1);
    return part.top - around + read * (2 * around - spare);
  }

  #besideMiddle(side: SideName, places: Record<SideName, SidePlaces>): number {
    const code = this.sides[side];
    const ranges = this.result.getVisibleRanges();
    const middle = Math.floor(((ranges[0]?.startLineNumber ?? 1) + (ranges.at(-1)?.endLineNumber ?? 1)) / 2);
    return code.getTopForLineNumber(places[side].beside(middle - 1) + 1) - code.getLayoutInfo().height / 2;
  }

  /** Gives the sides as much room as their halves of the conflict take, where they stand above the result. */
  #fit(): void {
    const places = this.places();
    const rooms = SIDES.flatMap((side) => {
      const half = places[side].halves[this.#current];
      return half ? span(this.sides[side], half).height + CONTEXT_LINES * lineHeight(this.sides[side]) : [];
    });
    if (rooms.length > 0) this.frame.style.setProperty('--sides-room', `${Math.max(...rooms)}px`);
    this.align();
  }
}

/** Tab indents what one writes. Who has no pointer gets on to what settles the conflict by Escape, then Tab. */
function leadOnAfterEscape(code: Code): void {
  const host = code.getContainerDomNode();
  const lead = (tabFocusMode: boolean) => {
    if (code.getOption(monaco.editor.EditorOption.tabFocusMode) !== tabFocusMode) code.updateOptions({ tabFocusMode });
  };
  code.onKeyDown(({ browserEvent: { key } }) => key !== 'Tab' && key !== 'Shift' && lead(false));
  // An Escape that closed suggestions, or dropped a selection, was for those, and does not get this far.
  host.parentElement!.addEventListener('keydown', ({ key, target }) => {
    if (key === 'Escape' && host.contains(target as Node)) lead(true);
  });
  code.onDidBlurEditorText(() => lead(false));
}

/** As far as the editor itself would for the same turn of the wheel. Its own types do not tell of it. */
const scrollBy = (code: Code, event: WheelEvent) =>
  (code as Code & { delegateScrollFromMouseWheelEvent(event: WheelEvent): void }).delegateScrollFromMouseWheelEvent(
    event,
  );

const linesOf = ({ startLine, endLine }: ConflictRegion): Lines => ({ start: startLine, end: endLine + 1 });

/** Beside a conflict that is longer than the editor: a line, but where there are few the conflict has them all. */
const roomAround = (code: Code) => (code.getLayoutInfo().height > LOW_LINES * lineHeight(code) ? lineHeight(code) : 0);

const lineHeight = (code: Code) => code.getOption(monaco.editor.EditorOption.lineHeight);

function span(code: Code, { start, end }: Lines): { top: number; height: number } {
  const top = code.getTopForLineNumber(start + 1);
  return { top, height: end > start ? code.getBottomForLineNumber(end) - top : 0 };
}

function shade({ start, end }: Lines, isCurrent: boolean): editor.IModelDeltaDecoration {
  const kind = isCurrent ? 'tarvik-conflict tarvik-conflict-current' : 'tarvik-conflict';
  // Where this side has nothing, a line between two others says so.
  if (start === end) {
    const options = { isWholeLine: true, className: 'tarvik-conflict-gap', marginClassName: 'tarvik-conflict-gap' };
    return { range: new monaco.Range(start + 1, 1, start + 1, 1), options };
  }
  return {
    range: new monaco.Range(start + 1, 1, end, 1),
    options: {
      isWholeLine: true,
      className: kind,
      marginClassName: `${kind} tarvik-conflict-edge`,
      lineNumberClassName: 'tarvik-conflict-number',
    },
  };
}
