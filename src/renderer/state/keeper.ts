/**
 * What is being written here and stored nowhere else yet. The main process has it a moment later and writes it down;
 * the next page, and the next start, begin with it. The verbs for it are those of storage.ts.
 */
import { isPlace, type Place } from '../../shared/keeper.ts';
import { failureText } from '../failure.ts';
import { inForeignBrowser } from '../foreign-browser.ts';
import { Listeners } from './listeners.ts';

/** Whoever types on does not wait longer (ms) either. */
const SEND_MS = 500;

/** The disk refuses it: what is written now goes with the program. */
export const notKept = new Listeners<[why: string]>();

const texts = new Map<Place, string>();
/** In the order in which they were written last: what has moved is in its new place before it leaves the old one. */
const due = new Set<Place>();
let timer: ReturnType<typeof setTimeout> | undefined;
let problem: string | null = null;
/** What the disk did not take when it was last asked to, and why. */
const refused = new Map<Place, string>();
let last: Promise<unknown> = Promise.resolve();

/** Brings what the page before this one, or the last start, left. An earlier version kept it in our own browser. */
export async function bringKept(): Promise<void> {
  const places = inForeignBrowser ? [] : Object.keys(localStorage).filter(isPlace);
  const brought = Object.fromEntries(places.map((place) => [place, localStorage.getItem(place)!]));
  beginWith(await tarvik.keeper.texts(brought));
  for (const place of places) localStorage.removeItem(place);
}

export function beginWith(kept: Record<string, string>): void {
  texts.clear();
  due.clear();
  for (const [place, text] of Object.entries(kept)) if (isPlace(place)) texts.set(place, text);
}

/** Where there is something, among the places whose names begin so. */
export const placesFrom = (beginning: Place): Place[] => [...texts.keys()].filter((one) => one.startsWith(beginning));

export const kept = (place: Place): string | null => texts.get(place) ?? null;

export function keep(place: Place, text: string): void {
  if (texts.get(place) === text) return;
  texts.set(place, text);
  due.delete(place);
  due.add(place);
  timer ??= setTimeout(send, SEND_MS);
}

/** What was given up, or has arrived where it belongs, is gone at once. */
export function drop(place: Place): void {
  if (!texts.delete(place)) return;
  due.delete(place);
  due.add(place);
  send();
}

/** Settles once all that was written so far is on disk, or has been refused. */
export function stored(): Promise<unknown> {
  send();
  return last;
}

/** Offers the disk once more what it has refused: answers why it still does, or null. */
export async function refusal(): Promise<string | null> {
  for (const place of refused.keys()) due.add(place);
  await stored();
  const [why] = refused.values();
  return why ?? null;
}

function send(): void {
  clearTimeout(timer);
  timer = undefined;
  for (const place of due) {
    const text = texts.get(place);
    const sent = text === undefined ? tarvik.keeper.drop(place) : tarvik.keeper.keep(place, text);
    last = Promise.allSettled([last, sent]);
    sent.then(
      () => {
        problem = null;
        refused.delete(place);
      },
      (error) => {
        refused.set(place, failureText(error));
        tell(error);
      },
    );
  }
  due.clear();
}

function tell(error: unknown): void {
  const why = failureText(error);
  if (why !== problem) notKept.tell(why);
  problem = why;
}

for (const event of ['blur', 'leave', 'beforeunload', 'pagehide']) addEventListener(event, send);
