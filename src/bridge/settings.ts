import { type SettingChanges, SETTINGS, type StoredName, type StoredSettings } from '../shared/settings.ts';

/** Answers whether the main process hears of it. */
type Tell = (changes: SettingChanges) => boolean;

/** What page and main process agreed on last: whatever differs from it was changed here since. */
const AGREED: StoredName = 'tarvik.settings.agreed';
const LAST_ROOT: StoredName = 'tarvik.root.last';

/**
 * Brings the settings of this browser and those of the main process together, before the page reads them, and tells
 * what is changed later. A browser that is new here also learns which folder is open.
 * @param given the root element's data attributes
 */
export function shareSettings(given: DOMStringMap, tell: Tell): void {
  takeUp(given, tell);
  // Whoever starts a second window leaves this one first.
  for (const event of ['blur', 'leave']) addEventListener(event, () => tellChanges(tell));
}

function takeUp(given: DOMStringMap, tell: Tell): void {
  const theirs = parse(given.settings);
  const isNew = localStorage.getItem(AGREED) === null;
  const changed = tellChanges(tell);
  for (const name of SETTINGS) if (!(name in changed)) store(name, theirs[name]);
  store(AGREED, JSON.stringify(read()));
  if (isNew && given.open && localStorage.getItem(LAST_ROOT) === null) store(LAST_ROOT, given.open);
}

/** A page whose storage is full has to do with what it has. */
function store(name: StoredName, text: string | undefined): void {
  try {
    if (text === undefined) localStorage.removeItem(name);
    else localStorage.setItem(name, text);
  } catch (error) {
    console.warn(`The browser did not store "${name}":`, error);
  }
}

function tellChanges(tell: Tell): SettingChanges {
  const agreed = parse(localStorage.getItem(AGREED));
  const now = read();
  const changes: SettingChanges = {};
  for (const name of SETTINGS) if (now[name] !== agreed[name]) changes[name] = now[name] ?? null;
  // What nobody heard of is told at the next start.
  if (Object.keys(changes).length && tell(changes)) store(AGREED, JSON.stringify(now));
  return changes;
}

const read = (): StoredSettings =>
  Object.fromEntries(
    SETTINGS.flatMap((name) => {
      const text = localStorage.getItem(name);
      return text === null ? [] : [[name, text]];
    }),
  );

function parse(text: string | null | undefined): StoredSettings {
  try {
    return JSON.parse(text || '{}') ?? {};
  } catch {
    return {};
  }
}
