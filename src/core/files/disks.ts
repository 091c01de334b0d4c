import { statSync } from 'node:fs';
import { dirname } from 'node:path';
import { inside } from '../../shared/paths.ts';

/** Where the disks are mounted that files were read from. */
const mounted = new Set<string>();

const diskOf = (folder: string): number | undefined => statSync(folder, { throwIfNoEntry: false })?.dev;

/** Before a disk has gone nothing tells it from the folder that is left in its place. */
export function noteDisk(path: string): void {
  let point = dirname(path);
  const disk = diskOf(point);
  while (point !== dirname(point) && diskOf(dirname(point)) === disk) point = dirname(point);
  // Somebody has put the files where another disk was mounted before.
  for (const known of mounted)
    if (known !== point && inside(known, point) && inside(path, known)) mounted.delete(known);
  mounted.add(point);
}

/** What is written there now would lie on another disk, and below this one once it is back. */
export function isDiskAway(path: string): boolean {
  return [...mounted].some((point) => {
    if (point === dirname(point) || !inside(path, point)) return false;
    const disk = diskOf(point);
    return disk === undefined || disk === diskOf(dirname(point));
  });
}
