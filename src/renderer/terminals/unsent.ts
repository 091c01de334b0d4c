import { NEW_LINE } from '../../shared/agent-input.ts';
import { REPORT } from './typed-lines.ts';

/** Whoever pauses for so long has stopped to look. */
const PAUSE_MS = 1_500;

type Edit = (before: string, behind: string) => [before: string, behind: string];

const LAST = /.$/su;
const FIRST = /^./su;
const WORD_BEFORE = /\S+\s*$/u;
const WORD_BEHIND = /^\s*\S+/u;
const LINE_BEFORE = /.*$/u;
const LINE_BEHIND = /^.*/u;

const back =
  (part: RegExp): Edit =>
  (before, behind) => [before.replace(part, ''), (part.exec(before)?.[0] ?? '') + behind];
const on =
  (part: RegExp): Edit =>
  (before, behind) => [before + (part.exec(behind)?.[0] ?? ''), behind.replace(part, '')];
const erase =
  (part: RegExp): Edit =>
  (before, behind) => [before.replace(part, ''), behind];
const eraseBehind =
  (part: RegExp): Edit =>
  (before, behind) => [before, behind.replace(part, '')];
const nothing: Edit = () => ['', ''];

/** What keys do in the row that one writes to an agent in. */
const EDITS: [edit: Edit, ...keys: string[]][] = [
  [back(LAST), '\x1b[D', '\x1bOD', '\x02'],
  [on(FIRST), '\x1b[C', '\x1bOC', '\x06'],
  [back(WORD_BEFORE), '\x1bb', '\x1b[1;3D', '\x1b[1;5D'],
  [on(WORD_BEHIND), '\x1bf', '\x1b[1;3C', '\x1b[1;5C'],
  [back(LINE_BEFORE), '\x1b[H', '\x1bOH', '\x01'],
  [on(LINE_BEHIND), '\x1b[F', '\x1bOF', '\x05'],
  [erase(LAST), '\x7f', '\b'],
  [eraseBehind(FIRST), '\x1b[3~', '\x04'],
  [erase(WORD_BEFORE), '\x17', '\x1b\x7f', '\x1b\b'],
  [eraseBehind(WORD_BEHIND), '\x1bd'],
  [erase(LINE_BEFORE), '\x15'],
  [eraseBehind(LINE_BEHIND), '\x0b'],
  [(before, behind) => [`${before}\n`, behind], NEW_LINE, '\n'],
  // Behind a "\" it begins a new line.
  [(before, behind) => (before.endsWith('\\') ? [`${before.slice(0, -1)}\n`, behind] : ['', '']), '\r'],
  [nothing, '\x03'],
];
const edits = new Map(EDITS.flatMap(([edit, ...keys]) => keys.map((key) => [key, edit])));

/** What somebody has typed into a program and not sent yet, as far as keys tell. */
export class Unsent {
  #before = '';
  #behind = '';
  #typedAt = -Infinity;

  get text(): string {
    return this.#before + this.#behind;
  }

  set text(text: string) {
    [this.#before, this.#behind] = [text, ''];
  }

  /** Somebody has typed there, sent or not. */
  get hasBegun(): boolean {
    return this.#typedAt > -Infinity;
  }

  /** How long (ms) ago the last key was pressed. */
  get restedFor(): number {
    return performance.now() - this.#typedAt;
  }

  get isGrowing(): boolean {
    return this.restedFor < PAUSE_MS;
  }

  typed(data: string): void {
    if (REPORT.test(data)) return;
    this.#typedAt = performance.now();
    const edit = edits.get(data);
    if (edit) [this.#before, this.#behind] = edit(this.#before, this.#behind);
    // A terminal sends the lines of a pasted text as if each had been entered.
    else if (!/^[\0-\x1f](?!\[200~)/.test(data)) {
      this.#before += data.replace(/\x1b\[20[01]~/g, '').replace(/\r\n?/g, '\n');
    }
  }
}
