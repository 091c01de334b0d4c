/** What a review says of files and verdicts. */
import type { ChangeStatus } from '../../shared/git.ts';
import type { PullDetail, PullFile, PullReview } from '../../shared/github.ts';
import type { Tone } from '../components/tones.ts';
import { folderOf, nameOf } from '../files/paths.ts';

export const STATES: Record<PullDetail['state'] | 'draft', { text: string; tone: Tone }> = {
  open: { text: 'Open', tone: 'ok' },
  closed: { text: 'Closed', tone: 'danger' },
  merged: { text: 'Merged', tone: 'merged' },
  draft: { text: 'Draft', tone: 'quiet' },
};

export const FILES: Record<PullFile['status'], { text: string; status: ChangeStatus }> = {
  added: { text: 'Added', status: 'added' },
  removed: { text: 'Deleted', status: 'deleted' },
  modified: { text: 'Modified', status: 'modified' },
  renamed: { text: 'Renamed', status: 'renamed' },
  copied: { text: 'Copied', status: 'copied' },
  changed: { text: 'Changed', status: 'modified' },
};

export const VERDICTS: Record<PullReview['state'], string> = {
  approved: 'approved these changes',
  changes_requested: 'requested changes',
  commented: 'reviewed',
  dismissed: 'had a review dismissed',
  pending: 'has a review in progress',
};

/**
 * The folder of a path with its last slash, cut from its start, at a slash, until the whole path has room.
 * @param lengthOf in what the room is given; if not in letters
 */
export function shortFolder(path: string, room: number, lengthOf = (text: string) => text.length): string {
  const folder = folderOf(path);
  if (folder === '') return '';
  const parts = folder.split('/');
  const name = nameOf(path);
  for (let from = 0; ; from++) {
    const short = [...(from > 0 ? ['…'] : []), ...parts.slice(from), ''].join('/');
    if (from === parts.length || lengthOf(short + name) <= room) return short;
  }
}
