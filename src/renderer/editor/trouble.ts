import type { DocumentTab } from './documents.ts';

const STANDING = {
  conflict: 'Changed on disk, and unsaved here: Save writes over the lines that both changed.',
  deleted: 'Deleted on disk: Save brings it back.',
  away: 'Its disk is not there: what you type is kept here.',
  undone: 'What others wrote is undone here: Save writes that to disk.',
};

/** What keeps a file's text from the disk, and what the save key would do about it. */
export function troubleOf(file: DocumentTab | null): string | null {
  if (file?.standing === 'elsewhere')
    return `A link leads to ${file.leadsTo?.path} now. Nothing is written there unless you save twice.`;
  return file?.unwritten ?? (file?.standing ? STANDING[file.standing] : null);
}
