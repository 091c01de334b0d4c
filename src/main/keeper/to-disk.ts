import { open } from 'node:fs/promises';
import { Readings } from '../../shared/turns.ts';

const due = new Set<string>();
const writing = new Readings(async () => {
  const files = [...due];
  due.clear();
  for (const file of files) {
    // It may have gone since.
    const opened = await open(file, 'r').catch(() => null);
    await opened?.datasync().catch(() => {});
    await opened?.close();
  }
});

/**
 * What a file was given the system keeps, whatever becomes of us; only the power could take it. So nobody waits for the
 * disk, which is slow when others are busy.
 */
export function bringToDisk(file: string): void {
  due.add(file);
  void writing.fresh();
}
