import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { GitCheckout, NativeCore } from '../../core/core.ts';
import type { MediaChange, MediaSide } from '../../shared/diffs.ts';
import { inside } from '../../shared/paths.ts';
import { isRevision, type MediaAddresses } from '../media/media-addresses.ts';

/** Both sides of a changed picture, video or sound: in the working tree, in the index ("staged") or in a commit. */
export async function mediaDiff(
  native: NativeCore,
  git: GitCheckout,
  addresses: MediaAddresses,
  path: unknown,
  source: unknown,
): Promise<MediaChange | null> {
  const root = git.gitRoot();
  if (!root || typeof path !== 'string' || typeof source !== 'string') return null;
  const file = join(root, path);
  const media = native.mediaFor(file);
  if (!media || file === root || !inside(file, root)) return null;

  const stored = async (revision: string, label: string): Promise<MediaSide | null> => {
    const hash = await git.gitStoredHash(file, revision);
    return hash === null ? null : { url: `${addresses.ofRevision(file, revision)}&v=${hash}`, label };
  };
  const onDisk = async (): Promise<MediaSide | null> => {
    const facts = await stat(file).catch(() => null);
    return facts?.isFile() ? { url: `${addresses.of(file)}?v=${facts.mtimeMs}`, label: 'Working tree' } : null;
  };

  let sides: [before: Promise<MediaSide | null>, after: Promise<MediaSide | null>];
  if (source === 'work') sides = [stored('', 'Staged'), onDisk()];
  else if (source === 'staged') sides = [stored('HEAD', 'HEAD'), stored('', 'Staged')];
  else if (isRevision(source) && /^\w+$/.test(source)) {
    const short = source.slice(0, 7);
    sides = [stored(`${source}^`, `${short}^`), stored(source, short)];
  } else return null;
  const [before, after] = await Promise.all(sides);
  return { path, kind: media.kind, before, after };
}
