/**
 * What is being written here and stored nowhere else yet. The main process has it a moment later and writes it down;
 * the next page, and the next start, begin with it. The verbs for it are those of storage.ts.
 */
import { isPlace, joinTexts, pathIn, type Place } from '../../shared/keeper.ts';
import { inside } from '../../shared/paths.ts';
import { failureText } from '../failure.ts';
import { inForeignBrowser } from '../foreign-browser.ts';
import { Listeners } from './listeners.ts';

/** Whoever types on does not wait longer (ms) either. */
const SEND_MS = 500;

/** The disk refuses it: what is written now goes with the program. */
export const notKept = new Listeners<[why: string]>();

/** In these places stands more than was written here. */
export const brought = new Listeners<[places: Place[]]>();

const texts = new Map<Place, string>();
/** In the order in which they were written last: what has moved is in its new place before it leaves the old one. */
const due = new Set<Place>();
let timer: ReturnType<typeof setTimeout> | undefined;
let problem: string | null = null;
/** So many are on their way. */
let sent = 0;
let last: Promise<unknown> = Promise.resolve();

/**
 * Brings what the page before this one, or the last start, left. An earlier version kept it in our own browser.
 * @param mine places that belong to what this window has, and no other
 */
export async function bringKept(mine: Place[] = []): Promise<void> {
  const places = inForeignBrowser ? [] : Object.keys(localStorage).filter(isPlace);
  const brought = Object.fromEntries(places.map((place) => [place, localStorage.getItem(place)!]));
  beginWith(await tarvik.keeper.texts(brought, mine));
  for (const place of places) localStorage.removeItem(place);
}

/** Before a folder is shown: what windows that have ended had begun there stands beside what was begun here. */
export async function bringFrom(root: string): Promise<void> {
  const left: Record<string, string> = await tarvik.keeper.comeTo(root).catch(() => ({}));
  const places = Object.keys(left).filter(isPlace);
  for (const place of places) keep(place, joinTexts(place, left[place], texts.get(place)));
  if (places.length > 0) brought.tell(places);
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

/** Another worktree stands in a folder, and what was begun there goes on in it: it is written down as that one's. */
export function keepAgain(folder: string): void {
  for (const place of texts.keys()) if (inside(pathIn(place)?.path ?? '', folder)) due.add(place);
  send();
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

/** What `stored` waits for, too: it may take more than one answer. */
export function storedWith(work: Promise<unknown>): void {
  last = Promise.allSettled([last, work]);
}

/** Whether something that was written here has not been answered yet. */
export const isSending = (): boolean => sent > 0 || due.size > 0;

/** Offers the disk once more what it has refused: answers why it still does, or null. */
export async function refusal(): Promise<string | null> {
  await stored();
  return tarvik.keeper.refusal();
}

function send(): void {
  clearTimeout(timer);
  timer = undefined;
  for (const place of due) {
    const text = texts.get(place);
    // There is room for that on a full disk, too: it says nothing of the others.
    if (text === undefined) void handedOver(tarvik.keeper.drop(place), false);
    else void handedOver(tarvik.keeper.keep(place, text));
  }
  due.clear();
}

/**
 * Something that was written is on its way to the main process, which has it from then on, and goes on trying where the
 * disk refuses it; the window says so. Undefined: it was refused.
 */
export async function handedOver<Answer>(answer: Promise<Answer>, takesRoom = true): Promise<Answer | undefined> {
  storedWith(answer);
  sent += 1;
  try {
    const given = await answer;
    if (takesRoom) problem = null;
    return given;
  } catch (error) {
    const why = failureText(error);
    if (why !== problem) notKept.tell(why);
    problem = why;
    return undefined;
  } finally {
    sent -= 1;
  }
}

for (const event of ['blur', 'leave', 'beforeunload', 'pagehide']) addEventListener(event, send);
