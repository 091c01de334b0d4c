/** What was chosen in each folder, kept between launches by the folder's root. */
import { inside, movedPath } from '../../shared/paths.ts';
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

/** What was chosen in a worktree goes where that goes; null: another one stands in its folder now. */
export function moveChoices(from: string, to: string | null): void {
  for (const key of [DEVICE_CHOICE, VARIANT_CHOICE, RUN_DEVICE, RUN_VARIANT] as const)
    writeText(key, JSON.stringify(withMovedRoots(readChoices(key), from, to)));
}

export function withMovedRoots<Kept>(
  byRoot: Readonly<Record<string, Kept>>,
  from: string,
  to: string | null,
): Record<string, Kept> {
  const entries = Object.entries(byRoot);
  const moved = to === null ? [] : entries.filter(([root]) => inside(root, from));
  return Object.fromEntries([
    ...entries.filter(([root]) => !inside(root, from)),
    ...moved.map(([root, kept]): [string, Kept] => [movedPath(root, from, to!), kept]),
  ]);
}

/** By its main checkout; what was chosen last stands last. */
export const noteInRepository = (repository: string, variant: string): void =>
  writeChoice(REPOSITORY_VARIANTS, `${repository}\n${variant}`, variant);

export const chosenInRepository = (repository: string): string[] =>
  Object.entries(readChoices(REPOSITORY_VARIANTS))
    .filter(([key, variant]) => key === `${repository}\n${variant}`)
    .map(([, variant]) => variant);
