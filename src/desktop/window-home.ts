import { existsSync, readFileSync } from 'node:fs';
import { rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isRecord } from '../shared/is-record.ts';
import { Turns } from '../shared/turns.ts';
import { claim, type ClaimedFolder, claimFolder, isFree } from './folder-lock.ts';
import { whileLocked } from './lock.ts';

/** What a window stands in: a folder, the name that this keeps when it is moved, and the project that it belongs to. */
export type Whereabouts = { root: string; name: string; project: string };
type Use = Whereabouts & { home: string; hasTabs: boolean };

/** More than anybody goes back to. */
const MOST = 500;
/** Each takes some megabytes: from then on a new window gets the one that nobody has used for longest. */
const MOST_HOMES = 16;

/**
 * Where a window keeps its tabs. Windows that are open at the same time have a folder each, so a list beside these tells
 * which project was used in which, the last one first: who starts finds the tabs of its project again.
 */
export class WindowHome {
  readonly folder: string;
  /** What is to be opened there when nothing else was asked for; null: that knows it itself. */
  readonly root: string | null;
  readonly release: () => void;
  readonly #list: string;
  readonly #turns = new Turns();

  /** @param place the first of these folders; the others stand beside it */
  constructor(place: string, wanted: Whereabouts | null) {
    this.#list = `${place}-projects.json`;
    const uses = readUses(this.#list);
    const folderOf = ({ home }: Use) => join(dirname(place), home);
    const isSomebodys = (folder: string) => uses.some((use) => use.hasTabs && folderOf(use) === folder);
    let claimed: ClaimedFolder | null = null;
    let [last, chosen]: (Use | undefined)[] = [];
    // Another start may take the same one in this very moment.
    while (!claimed) {
      const free = uses.filter((use) => isFree(folderOf(use)));
      last = free[0];
      const { name, project } = wanted ?? last ?? {};
      const ofProject = uses.filter((use) => use.project === project && use.hasTabs);
      const isShared = new Set(ofProject.map(({ home }) => home)).size === 1;
      // Whoever has several windows opens the others next: they find their tabs only where nobody else has gone.
      const spare = wanted && existsSync(`${place}-2`) ? free.filter((use) => !isSomebodys(folderOf(use))) : free;
      chosen =
        free.find((use) => use.name === name && use.hasTabs) ??
        spare.find((use) => use.name === name) ??
        (isShared ? free.find((use) => ofProject.includes(use)) : undefined) ??
        spare[0] ??
        (new Set(uses.map(({ home }) => home)).size < MOST_HOMES ? undefined : longestUnused(free));
      claimed = chosen ? claim(folderOf(chosen)) : claimFolder(place, (folder) => !isSomebodys(folder));
    }
    this.folder = claimed.folder;
    this.release = claimed.release;
    this.root = !wanted && last && chosen?.home !== last.home ? last.root : null;
  }

  /**
   * Written at once, for the power may go.
   * @param hasTabs there are more than the one that comes by itself
   */
  note(where: Promise<Whereabouts>, hasTabs: boolean): Promise<void> {
    return this.#turns.next(async () => {
      const noted = { home: basename(this.folder), ...(await where), hasTabs };
      if (isSame(readUses(this.#list)[0], noted)) return;
      await whileLocked(`${this.#list}.lock`, async () => {
        const others = readUses(this.#list).filter(({ home, name }) => home !== noted.home || name !== noted.name);
        await write(this.#list, [noted, ...others].slice(0, MOST));
      });
    });
  }
}

/** The last use of each counts. */
function longestUnused(uses: Use[]): Use | undefined {
  const homes = [...new Set(uses.map(({ home }) => home))];
  return uses.find(({ home }) => home === homes.at(-1));
}

const FIELDS = ['home', 'root', 'name', 'project', 'hasTabs'] as const;

const isSame = (one: Use | undefined, other: Use): boolean => FIELDS.every((field) => one?.[field] === other[field]);

/** Without the list the folders are taken in their order. */
function readUses(list: string): Use[] {
  try {
    const found: unknown = JSON.parse(readFileSync(list, 'utf8'));
    return Array.isArray(found) ? found.filter(isUse) : [];
  } catch {
    return [];
  }
}

const isUse = (value: unknown): value is Use =>
  isRecord(value) &&
  [value.home, value.root, value.name, value.project].every((text) => typeof text === 'string' && text !== '') &&
  basename(String(value.home)) === value.home;

async function write(list: string, uses: Use[]): Promise<void> {
  const unfinished = `${list}.${process.pid}`;
  try {
    await writeFile(unfinished, JSON.stringify(uses), { flush: true, mode: 0o600 });
    await rename(unfinished, list);
  } catch (error) {
    await rm(unfinished, { force: true }).catch(() => {});
    throw error;
  }
}
