import { nameOf } from '../files/paths.ts';
import { app } from '../state/app.ts';

const SAVE_DELAY_MS = 500;

/**
 * A file that is edited where it was found, without a tab. Each edit is written a moment later, unless somebody else
 * wrote the file since it was read: then the edit stays here, and the file as it is.
 */
export class PreviewedFile {
  /** The last write did not succeed. */
  refused = $state(false);

  /** What the disk holds, as far as this window knows. */
  #written: string;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #writing: Promise<boolean> = Promise.resolve(true);

  /** `read` answers the text as it stands, or null once it belongs to a tab. */
  constructor(
    readonly path: string,
    private read: () => string | null,
  ) {
    this.#written = read() ?? '';
  }

  edited(): void {
    app.saving.unsavedPreview = this;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.settle(), SAVE_DELAY_MS);
  }

  /** Writes what is not written yet, after the writes before it. True once the disk holds all of it. */
  settle(): Promise<boolean> {
    clearTimeout(this.#timer);
    const text = this.read();
    this.#writing = this.#writing.then(() => this.#write(text));
    return this.#writing;
  }

  /** Lets go of it, whether or not the disk holds it. */
  forget(): void {
    clearTimeout(this.#timer);
    if (app.saving.unsavedPreview === this) app.saving.unsavedPreview = null;
  }

  async #write(text: string | null): Promise<boolean> {
    this.refused = text !== null && text !== this.#written && !(await this.#replace(text));
    if (this.refused) return false;
    if (app.saving.unsavedPreview === this && this.read() === text) app.saving.unsavedPreview = null;
    return true;
  }

  async #replace(text: string): Promise<boolean> {
    const disk = await tarvik.readFile(this.path).catch(() => null);
    const changed = disk?.content !== this.#written || disk.error !== undefined;
    if (changed && disk?.content !== text) {
      app.notice.refuse(`Changed on disk, and unsaved here: ${nameOf(this.path)}`);
      return false;
    }
    if (changed || (await app.saving.savePreviewedFile(this.path, text, disk.stamp?.hash))) {
      this.#written = text;
      return true;
    }
    return false;
  }
}
