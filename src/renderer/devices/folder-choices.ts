/** What was chosen in each folder, kept between launches by the folder's root. */
import type { StoredName } from '../../shared/settings.ts';
import { isRecord, readJson, writeText } from '../state/storage.ts';

export const DEVICE_CHOICE = 'tarvik.device';
export const VARIANT_CHOICE = 'tarvik.variant';
/** Those chosen in any worktree of a repository: a further one begins with the newest that it has. */
const REPOSITORY_VARIANTS = 'tarvik.variant.last';
/** Where the folder's last run went, and with what: that holds where nobody has chosen. */
export const RUN_DEVICE = 'tarvik.run.device';
export const RUN_VARIANT = 'tarvik.run.variant';

export function readChoices(key: StoredName): Record<string, string> {
  const stored = readJson(key);
  const entries = isRecord(stored) ? Object.entries(stored) : [];
  return Object.fromEntries(entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
}

/** Null forgets the folder's choice. */
export function writeChoice(key: StoredName, root: string, choice: string | null): void {
  const { [root]: _, ...others } = readChoices(key);
  writeText(key, JSON.stringify(choice === null ? others : { ...others, [root]: choice }));
}

/** By its main checkout; what was chosen last stands last. */
export const noteInRepository = (repository: string, variant: string): void =>
  writeChoice(REPOSITORY_VARIANTS, `${repository}\n${variant}`, variant);

export const chosenInRepository = (repository: string): string[] =>
  Object.entries(readChoices(REPOSITORY_VARIANTS))
    .filter(([key, variant]) => key === `${repository}\n${variant}`)
    .map(([, variant]) => variant);
