/** The files whose lines say who wrote them. */
import type { BlameLine } from '../../shared/git.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Git } from '../git/git.svelte.ts';
import type { Documents } from './documents.svelte.ts';
import type { Saving } from './saving.svelte.ts';

export class Blame {
  constructor(
    private notice: Notice,
    private git: Git,
    private documents: Documents,
    private saving: Saving,
  ) {}

  /** By file, as git answered when its column was turned on. */
  blame = $state.raw<ReadonlyMap<string, BlameLine[]>>(new Map());
  blameBusy = $state(false);

  isAnnotated(path: string): boolean {
    return this.blame.has(path);
  }

  async toggleAnnotate(path: string): Promise<void> {
    if (this.isAnnotated(path)) {
      this.blame = new Map([...this.blame].filter(([file]) => file !== path));
      return;
    }
    this.blameBusy = true;
    try {
      const lines = await this.#blameOf(path);
      if (lines.length === 0) this.notice.flash('Git has no history for this file yet.');
      else this.blame = new Map(this.blame).set(path, lines);
    } catch {
      // The column stays off.
    } finally {
      this.blameBusy = false;
    }
  }

  /** Of the text as it is on screen: its lines may stand elsewhere on disk. */
  #blameOf(path: string): Promise<BlameLine[]> {
    this.saving.flushBuffer(path);
    const tab = this.documents.documentOf(path);
    const root = this.git.git?.root;
    if (!tab?.dirty || !root || !path.startsWith(`${root}/`)) return tarvik.git.blame(path);
    return tarvik.git.blameText(path.slice(root.length + 1), null, tab.content);
  }
}
