import { REPORT } from './typed-lines.ts';

/** Whoever pauses for so long has stopped to look. */
const PAUSE_MS = 1_500;

/** What somebody has typed into a program and not sent yet, as far as plain keys tell. */
export class Unsent {
  text = '';
  #typedAt = -Infinity;

  /** Somebody has typed there, sent or not. */
  get hasBegun(): boolean {
    return this.#typedAt > -Infinity;
  }

  get isGrowing(): boolean {
    return performance.now() - this.#typedAt < PAUSE_MS;
  }

  typed(data: string): void {
    if (REPORT.test(data)) return;
    this.#typedAt = performance.now();
    const keys = data.replace(/\x1b\[20[01]~/g, '');
    if (keys === '\x7f') this.text = this.text.slice(0, -1);
    else if (/^[\r\x03\x15]$/.test(keys)) this.text = '';
    else if (!/^[\0-\x1f]/.test(keys)) this.text += keys;
  }
}
