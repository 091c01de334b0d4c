import {
  type MemoryChanges,
  type PageMemory,
  type SettingChanges,
  SETTINGS,
  type StoredName,
  type StoredSettings,
} from '../shared/settings.ts';

/** How long (ms) changes gather before they are told. */
const GATHERING = 300;
const LAST_ROOT: StoredName = 'tarvik.root.last';

interface Tell {
  settings(changes: SettingChanges): boolean;
  memory(changes: MemoryChanges): boolean;
}

/**
 * A browser of the person's may show somebody else's page at this address once the program has ended, and would hand over
 * all that ours has stored. So it stores nothing: the main process does, and gives it to the next page.
 * @param given the root element's data attributes
 */
export function rememberElsewhere(given: DOMStringMap, tell: Tell): void {
  const { local = {}, session = {} } = parse<Partial<PageMemory>>(given.memory);
  delete given.memory;
  if (given.open) local[LAST_ROOT] ??= given.open;
  const isSetting = (name: string) => (SETTINGS as readonly string[]).includes(name);
  const tellLocal = (changes: SettingChanges) => {
    const [chosen, others] = [true, false].map((of) =>
      Object.fromEntries(Object.entries(changes).filter(([name]) => isSetting(name) === of)),
    );
    if (Object.keys(others!).length > 0 && !tell.memory({ local: others })) return false;
    return Object.keys(chosen!).length === 0 || tell.settings(chosen!);
  };
  replace('localStorage', { ...local, ...parse<StoredSettings>(given.settings) }, tellLocal);
  replace('sessionStorage', session, (changes) => tell.memory({ session: changes }));
}

function replace(
  name: 'localStorage' | 'sessionStorage',
  stored: StoredSettings,
  tell: (changes: SettingChanges) => boolean,
) {
  let told: StoredSettings = { ...stored };
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tellChanges = () => {
    clearTimeout(timer);
    timer = undefined;
    const changes: SettingChanges = {};
    for (const name of new Set([...Object.keys(told), ...Object.keys(storage)]))
      if (storage[name] !== told[name]) changes[name] = storage[name] ?? null;
    if (Object.keys(changes).length > 0 && tell(changes)) told = { ...storage };
  };
  let isLeaving = false;
  const soon = () => (isLeaving ? tellChanges() : (timer ??= setTimeout(tellChanges, GATHERING)));
  // As in a browser's own, what is stored stands beside the verbs.
  const storage: Record<string, any> = Object.create({
    getItem: (name: string) => (Object.hasOwn(storage, name) ? storage[name] : null),
    setItem: (name: string, text: string) => ((storage[name] = String(text)), soon(), undefined),
    removeItem: (name: string) => (delete storage[name], soon(), undefined),
  });
  Object.assign(storage, stored);
  Object.defineProperty(globalThis, name, { value: storage, configurable: true });
  for (const event of ['blur', 'leave', 'beforeunload', 'pagehide']) addEventListener(event, tellChanges);
  // The next page asks for what is stored while this one still runs, and stores on to its very end.
  for (const event of ['beforeunload', 'pagehide']) addEventListener(event, () => (isLeaving = true));
}

function parse<T extends object>(text: string | undefined): T {
  try {
    return JSON.parse(text || '{}');
  } catch {
    return {} as T;
  }
}
