/** The files whose lines say who wrote them. */
import type { BlameLine } from '../../shared/git.ts';
import { Readings } from '../../shared/turns.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Git } from '../git/git.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { Documents } from './documents.svelte.ts';
import type { Saving } from './saving.svelte.ts';

/** Files of git that change with each commit and switch. */
const NEW_COMMIT = /\/\.git\/(HEAD$|refs\/heads\/|packed-refs$)/;

export class Blame {
  /** By file, as git answered last. */
  blame = $state.raw<ReadonlyMap<string, BlameLine[]>>(new Map());
  blameBusy = $state(false);

  readonly #again = new Readings(async () => {
    // The editor may not have taken in yet what others wrote, and the lines would stand beside another text.
    await this.saving.reloadOpenFiles(new Set(this.blame.keys()));
    for (const path of this.blame.keys()) {
      const lines = await this.#blameOf(path).catch(() => []);
      // A file that git cannot read just now keeps what was there.
      if (lines.length > 0 && this.isAnnotated(path)) this.blame = new Map(this.blame).set(path, lines);
    }
  });

  constructor(
    private notice: Notice,
    private folder: Folder,
    private git: Git,
    private documents: Documents,
    private saving: Saving,
  ) {
    folder.changed.add(({ paths, bulk }) => {
      const isConcerned = (path: string) => this.blame.has(path) || NEW_COMMIT.test(path);
      if (this.blame.size > 0 && (bulk || paths.some(isConcerned))) void this.#again.fresh();
    });
  }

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
      if (lines.length === 0) this.notice.refuse('Git has no history for this file yet.');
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
    const root = this.git.here.status?.root;
    const { git } = this.folder.here;
    if (!tab?.dirty || !root || !path.startsWith(`${root}/`)) return git.blame(path);
    return git.blameText(path.slice(root.length + 1), null, tab.content);
  }
}
