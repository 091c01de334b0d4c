/**
 * All that people write and that is stored nowhere else yet, by how the name of its place begins. The main process
 * keeps it (main/keeper), for each window apart. What two windows have left in one place becomes one text, so each kind
 * says here how.
 */

type Join = (older: string, newer: string) => string;
type Each = (older: any, newer: any) => unknown;

/** One stands below the other, unless it stands there already. */
function below(older: string, newer: string): string {
  const holds = (text: string, part: string) => `\n${text}\n`.includes(`\n${part}\n`);
  if (older.trim() === '' || holds(newer, older)) return newer;
  return newer.trim() === '' || holds(older, newer) ? older : `${older}\n${newer}`;
}

const asJson =
  (join: Each): Join =>
  (older, newer) =>
    JSON.stringify(join(JSON.parse(older), JSON.parse(newer)));

const keyOf = (item: any): string => item?.id ?? item?.rule?.id ?? JSON.stringify(item);

const lists: Each = (older: unknown[] = [], newer: unknown[] = []) => [
  ...new Map([...older, ...newer].map((item) => [keyOf(item), item])).values(),
];

const fields =
  (join: Each): Each =>
  (older = {}, newer = {}) => {
    const both = Object.keys(older).filter((name) => name in newer);
    return { ...older, ...newer, ...Object.fromEntries(both.map((name) => [name, join(older[name], newer[name])])) };
  };

/** A message that came with "amend" and that nobody has touched is no text of anybody's. */
const commits: Each = (older, newer) => {
  const isWritten = ({ message, lent }: any) => message !== '' && message !== lent;
  if (!isWritten(older)) return newer;
  return isWritten(newer) ? { ...newer, message: below(older.message, newer.message) } : older;
};

const reviews: Each = (older, newer) => ({
  ...newer,
  texts: fields(below)(older.texts, newer.texts),
  boxes: lists(older.boxes, newer.boxes),
  pending: lists(older.pending, newer.pending),
  unanswered: newer.unanswered ?? older.unanswered ?? null,
});

const PLACES = {
  'tarvik.agents.unsent.': (_older, newer) => newer,
  'tarvik.chats.draft.': below,
  'tarvik.chats.pictures.': asJson(lists),
  'tarvik.chats.sent.': asJson(lists),
  'tarvik.commit.draft.': asJson(commits),
  'tarvik.merge:': (_older, newer) => newer,
  'tarvik.proxy.hosts:': asJson((older, newer) => ({ ...newer, text: below(older.text, newer.text) })),
  'tarvik.proxy.rules': asJson(fields(lists)),
  'tarvik.review:': asJson(reviews),
  'tarvik.reviewDrafts': asJson(lists),
  'tarvik.reviewNotes': asJson(lists),
  'tarvik.reviewOverall': asJson(fields(below)),
  'tarvik.worktrees.firstTasks': asJson(lists),
  'tarvik.unsaved:': asJson((older, newer) => [older, newer].flat()),
} satisfies { [beginning: `tarvik.${string}`]: Join };

/** Their names end with a path. They wait for whoever opens the checkout there. */
const OF_CHECKOUTS = ['tarvik.commit.draft.', 'tarvik.merge:'] satisfies (keyof typeof PLACES)[];

/** The path by which a place is called, and what stands before it; null where it belongs to no checkout. */
export function pathIn(place: Place): { beginning: (typeof OF_CHECKOUTS)[number]; path: string } | null {
  const beginning = OF_CHECKOUTS.find((one) => place.startsWith(`${one}/`));
  return beginning ? { beginning, path: place.slice(beginning.length) } : null;
}

export type Place = `${keyof typeof PLACES}${string}`;

/** It is not for whoever starts next, but for the window that opens its checkout, or that has its shell. */
export const waits = (place: Place): boolean => pathIn(place) !== null || place.startsWith('tarvik.agents.unsent.');

const kinds = Object.entries(PLACES);

export const isPlace = (name: unknown): name is Place =>
  typeof name === 'string' && kinds.some(([beginning]) => name.startsWith(beginning));

export function joinTexts(place: Place, older: string | undefined, newer: string | undefined): string {
  if (older === undefined || newer === undefined || older === newer) return newer ?? older ?? '';
  try {
    return kinds.find(([beginning]) => place.startsWith(beginning))![1](older, newer);
  } catch {
    // One of them is no text of ours.
    return newer;
  }
}
