/** The commit that is being prepared in one checkout. */
import type { CommitFile } from '../../shared/git.ts';

export class Draft {
  message = $state('');
  /** The commit takes the place of the last one. */
  amend = $state(false);
  /** The commit that "amend" was ticked for. */
  amended: Promise<string | null> | null = null;
  /** The message that came with it: untouched, it says nothing of another commit. */
  lent = '';

  /** The button that was pressed for a commit on its way. */
  pressed = $state<'commit' | 'push' | null>(null);
  /** The end of that commit; git takes what is staged until then into it. */
  ended: Promise<unknown> | null = null;

  /** The commits not pushed yet whose files are unfolded, and those files. */
  unfolded = $state.raw<ReadonlySet<string>>(new Set());
  files = $state.raw<ReadonlyMap<string, CommitFile[]>>(new Map());
}
