/** What somebody has written for a review and not sent: kept between launches. */
import type { Place as KeptPlace } from '../../shared/keeper.ts';
import { isRecord, readJson, removeText, writeText } from '../state/storage.ts';
import type { Place } from './patch.ts';
import { REVIEW_PREFIX } from './review-id.ts';
import type { Unanswered } from './unanswered.ts';

/** A comment on a line that goes out with the review. */
export type PendingComment = Place & { id: string; body: string };

export type Written = {
  /** The newest commit that was read. */
  head: string | null;
  /** By field: what stands in it. */
  texts: Record<string, string>;
  /** Where a comment is being written: one place in a file. */
  boxes: readonly Place[];
  pending: readonly PendingComment[];
  unanswered: Unanswered | null;
};

const NOTHING: Written = { head: null, texts: {}, boxes: [], pending: [], unanswered: null };

export const isBlank = (text: string | undefined): boolean => (text ?? '').trim() === '';

export const isNothing = ({ texts, pending, unanswered }: Omit<Written, 'head' | 'boxes'>): boolean =>
  unanswered === null && pending.length === 0 && Object.values(texts).every(isBlank);

const storedAt = (id: string): KeptPlace => `tarvik.review:${id.slice(REVIEW_PREFIX.length)}`;

export function readWritten(id: string): Written {
  const stored = readJson(storedAt(id));
  if (!isRecord(stored)) return NOTHING;
  const list = (value: unknown) => (Array.isArray(value) ? value.filter(isPlace) : []);
  const texts = Object.entries(isRecord(stored.texts) ? stored.texts : {});
  return {
    head: typeof stored.head === 'string' ? stored.head : null,
    texts: Object.fromEntries(texts.filter((entry): entry is [string, string] => typeof entry[1] === 'string')),
    boxes: list(stored.boxes),
    pending: list(stored.pending).filter((place): place is PendingComment => {
      const { id, body } = place as Partial<PendingComment>;
      return typeof id === 'string' && typeof body === 'string';
    }),
    unanswered: isUnanswered(stored.unanswered) ? stored.unanswered : null,
  };
}

const isUnanswered = (value: unknown): value is Unanswered =>
  isRecord(value) && typeof value.field === 'string' && typeof value.body === 'string' && Array.isArray(value.known);

function isPlace(value: unknown): value is Place {
  if (!isRecord(value)) return false;
  const { path, code, near = '', line, side } = value;
  const isText = [path, code, near].every((text) => typeof text === 'string');
  return isText && Number.isInteger(line) && (side === 'LEFT' || side === 'RIGHT');
}

export function keepWritten(id: string, written: Written): void {
  if (isNothing(written)) removeText(storedAt(id));
  else writeText(storedAt(id), JSON.stringify(written));
}
