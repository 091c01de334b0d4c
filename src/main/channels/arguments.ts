import { isAbsolute } from 'node:path';
import type { FilePlace } from '../../shared/files.ts';
import { isRecord } from '../../shared/is-record.ts';

/** What a page may send, and what the main process makes of it. */

/** A flag is on only when it is exactly true. */
export const isOn = (value: unknown): value is true => value === true;

export const textOf = (value: unknown): string | null => (typeof value === 'string' ? value : null);

export const absolutePath = (value: unknown): string | null =>
  typeof value === 'string' && isAbsolute(value) ? value : null;

export const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item): item is string => typeof item === 'string') : [];

export const placeIn = (value: unknown): FilePlace | undefined =>
  isRecord(value) && typeof value.path === 'string' && (value.top === null || typeof value.top === 'string')
    ? { path: value.path, top: value.top, record: textOf(value.record) ?? undefined }
    : undefined;
