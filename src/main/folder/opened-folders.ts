import type { GitCheckout, NativeCore } from '../../core/core.ts';
import { checkoutAround, worktreeRecord } from '../../core/git/checkout-folder.ts';
import { type CheckoutMark, folderMark, renamedTo } from './worktree-mark.ts';

/**
 * The git of every folder opened since the start. A page asks about the folder in which its work began, also when the
 * window has moved on; about a folder that nobody opened it gets no answer.
 */
export class OpenedFolders {
  #open: string | null = null;
  #checkouts = new Map<unknown, GitCheckout>();
  /** By folder: the checkout that holds it, and itself. Of a linked worktree git's record tells where it is. */
  #marks = new Map<unknown, CheckoutMark[]>();

  constructor(private native: () => NativeCore) {}

  /** Makes this the folder in the window. */
  async open(folder: string | null): Promise<GitCheckout> {
    const checkout = await this.#add(folder);
    this.#open = folder;
    if (folder !== null) this.#mark(folder);
    return checkout;
  }

  #mark(folder: string): void {
    const checkout = checkoutAround(folder);
    if (checkout && worktreeRecord(checkout.top) !== null) return;
    this.#marks.set(
      folder,
      [checkout, folderMark(folder)].filter((mark) => mark !== null),
    );
  }

  /**
   * Somebody has renamed an opened folder, or the checkout around it: from what path to which. Told once, for what stands
   * in the old place is another project.
   */
  renamed(folder: unknown): [from: string, to: string] | null {
    const opened = [...this.#marks.values()].flatMap((marks) => marks.map(({ top }) => top));
    for (const mark of this.#marks.get(folder) ?? []) {
      const to = renamedTo(mark, opened);
      if (to === null) continue;
      this.#marks.delete(folder);
      return [mark.top, to];
    }
    return null;
  }

  /** Whether a request is about the folder in the window: one that names none is. */
  isOpen(folder: unknown): boolean {
    return folder === undefined || folder === this.#open;
  }

  /** The git of a folder that was opened, or of a worktree of one; of the folder in the window when none is named. */
  async git(folder: unknown = this.#open): Promise<GitCheckout> {
    const known = this.#checkouts.get(folder);
    if (known) return known;
    if (folder === null || (await this.#isWorktree(folder))) return this.#add(folder as string | null);
    throw new Error(`${JSON.stringify(folder)} was not opened in Tarvik.`);
  }

  async #add(folder: string | null): Promise<GitCheckout> {
    const checkout = await this.native().gitOpen(folder);
    this.#checkouts.set(folder, checkout);
    return checkout;
  }

  async #isWorktree(folder: unknown): Promise<boolean> {
    const lists = await Promise.all([...this.#checkouts.values()].map((checkout) => checkout.gitWorktrees()));
    return lists.flat().some(({ path }) => path === folder);
  }
}
