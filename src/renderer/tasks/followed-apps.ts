/** Which app's log each folder was following, kept for the next start. The newest stand last. */
import { readText, writeText } from '../state/storage.ts';

const KEY = 'tarvik.ledgra.following';
const MOST_FOLDERS = 50;
const LONGEST = 1_000;

/** By the folder's root: the device and the variant. */
type Following = ReadonlyMap<string, string>;

const readFollowing = () => parseFollowing(readText(KEY));

export const followedApp = (root: string): string | null => readFollowing().get(root) ?? null;

export function rememberFollowed(root: string, app: string | null): void {
  writeText(KEY, JSON.stringify([...withFollowing(readFollowing(), root, app)]));
}

export function parseFollowing(text: string | null): Following {
  let following: Following = new Map();
  for (const item of listIn(text)) {
    const [root, app] = Array.isArray(item) && item.length === 2 ? item : [];
    if (typeof root !== 'string' || typeof app !== 'string' || !app || app.length > LONGEST) continue;
    following = withFollowing(following, root, app);
  }
  return following;
}

function listIn(text: string | null): unknown[] {
  try {
    const list: unknown = JSON.parse(text ?? '');
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}

/** The same with one folder's app as the newest, or without it. */
export function withFollowing(following: Following, root: string, app: string | null): Following {
  const changed = new Map(following);
  changed.delete(root);
  if (app !== null) changed.set(root, app);
  return new Map([...changed].slice(-MOST_FOLDERS));
}

/** What to do about a folder's log after a start: `app` is what could be followed now. */
export function resumeStep(now: {
  running: boolean;
  attached: boolean;
  remembered: string | null;
  app: string | null;
}): 'done' | 'attach' | 'wait' {
  if (now.running || now.attached || now.remembered === null) return 'done';
  return now.app === now.remembered ? 'attach' : 'wait';
}
