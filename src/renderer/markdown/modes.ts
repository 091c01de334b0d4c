/** How a markdown text is shown, remembered for files and for notes on their own. */
import type { StoredName } from '../../shared/settings.ts';
import { readChoice, writeText } from '../state/storage.ts';

const MODES = ['split', 'edit', 'preview'] as const;
export type MarkdownMode = (typeof MODES)[number];

export const FILE_MODE_KEY = 'tarvik.markdownFileMode';
export const NOTE_MODE_KEY = 'tarvik.noteMode';

export const storedMode = (key: StoredName): MarkdownMode => readChoice(key, MODES);

export const rememberMode = (key: StoredName, mode: MarkdownMode): boolean => writeText(key, mode);
