import type { editor } from 'monaco-editor';

/** Out of sight until the editor has said where the room for it is. */
const NOWHERE = '-100000px';
const FIRST_HEIGHT = 80;
const LEAST_WIDTH = 120;

let count = 0;

/** A card that hangs under a line of code, which keeps room for it by moving the following lines down. */
export class NoteZone {
  #element = document.createElement('div');
  #overlay: editor.IOverlayWidget = {
    getId: () => this.#id,
    getDomNode: () => this.#element,
    getPosition: () => null,
  };
  #id = `tarvik.note.${++count}`;
  #zone: editor.IViewZone;
  #zoneId: string | null = null;
  #ends: (() => void)[];

  /** @param render puts the card into the element, and answers how to take it out */
  constructor(
    private code: editor.ICodeEditor,
    line: number,
    render: (element: HTMLElement) => () => void,
  ) {
    const element = this.#element;
    element.className = 'tarvik-note-zone';
    element.style.position = 'absolute';
    element.style.top = NOWHERE;
    // What is typed here is not for the code.
    for (const key of ['keydown', 'keyup', 'keypress']) {
      element.addEventListener(key, (event) => event.stopPropagation());
    }
    const unmount = render(element);
    this.#zone = {
      afterLineNumber: line,
      heightInPx: FIRST_HEIGHT,
      domNode: document.createElement('div'),
      suppressMouseDown: true,
      onDomNodeTop: (top) => (element.style.top = `${top}px`),
    };
    code.addOverlayWidget(this.#overlay);
    code.changeViewZones((zones) => (this.#zoneId = zones.addZone(this.#zone)));
    this.place();
    const layout = code.onDidLayoutChange(() => this.place());
    const size = new ResizeObserver(() => this.fit());
    size.observe(element);
    this.#ends = [() => layout.dispose(), () => size.disconnect(), unmount];
  }

  setLine(line: number): void {
    if (line === this.#zone.afterLineNumber) return;
    this.#zone.afterLineNumber = line;
    this.#layOut();
  }

  place(): void {
    const { contentLeft, contentWidth, verticalScrollbarWidth } = this.code.getLayoutInfo();
    const room = contentWidth - verticalScrollbarWidth;
    const width = Math.max(LEAST_WIDTH, room);
    // In a pane narrower than that it lies over the line numbers: past the edge its words and buttons would be cut.
    this.#element.style.left = `${Math.max(0, contentLeft + room - width)}px`;
    this.#element.style.width = `${width}px`;
  }

  fit(): void {
    const height = Math.ceil(this.#element.getBoundingClientRect().height);
    if (height === 0 || height === this.#zone.heightInPx) return;
    this.#zone.heightInPx = height;
    this.#layOut();
  }

  dispose(): void {
    for (const end of this.#ends) end();
    this.code.changeViewZones((zones) => this.#zoneId && zones.removeZone(this.#zoneId));
    this.#zoneId = null;
    this.code.removeOverlayWidget(this.#overlay);
  }

  #layOut(): void {
    this.code.changeViewZones((zones) => this.#zoneId && zones.layoutZone(this.#zoneId));
  }
}
