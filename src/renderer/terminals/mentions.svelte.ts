/** The files that coding agents mention in their shells and builds in the log, and the card that offers them. */
import { linkConsoles } from '../ledgra/consoles.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import { nameOf } from '../files/paths.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { MentionHooks } from './mention-links.ts';
import { candidatePaths, endingWith, type FileMention, type MentionTarget } from './mentions.ts';
import { setSessionHooks } from './sessions.ts';
import type { Terminals } from './terminals.svelte.ts';

/** A pointer that only passes over a link asks for nothing; one on its way into the card has time to get there. */
const CARD_DELAY_MS = 300;

const CARD_LINGER_MS = 250;

/** The same rows are asked for with every move of the pointer. */
const CACHE_MS = 10_000;

const CACHE_SIZE = 500;

type FileCard = {
  x: number;
  y: number;
  end: { x: number; y: number };
  mention: FileMention;
  targets: MentionTarget[];
};

export class Mentions {
  fileCard = $state.raw<FileCard | null>(null);

  #cardTimer: ReturnType<typeof setTimeout> | undefined;
  #inCard = false;
  readonly #known = new Map<string, { at: number; targets: MentionTarget[] }>();

  constructor(
    private folder: Folder,
    private documents: Documents,
    private terminals: Terminals,
  ) {}

  start(): void {
    const mentions: MentionHooks = {
      // Only where an agent runs: a person's own output is full of names that mean nothing.
      enabled: (id) => !!this.terminals.shell(id)?.agent && !this.terminals.isChatTerminal(id),
      resolve: (id, paths) => this.resolveFileMentions(id, paths),
      open: (target, mention) => this.openFileMention(target, mention),
      hover: (event, mention, targets, end) => this.showFileCard(event, mention, targets, end),
      leave: () => this.dropFileCard(),
    };
    setSessionHooks({ mentions });
    linkConsoles({
      ...mentions,
      enabled: () => true,
      // Beside a place stands what is wrong there: only a choice may cover that.
      hover: (event, mention, targets, end) => {
        if (targets.length > 1) this.showFileCard(event, mention, targets, end);
      },
      resolve: async (_, paths, folder) => {
        const root = this.folder.workspace?.rootPath;
        return root === undefined ? new Map() : this.#resolve(paths, folder ?? root, root);
      },
    });
  }

  async resolveFileMentions(id: string, paths: string[]): Promise<Map<string, MentionTarget[]>> {
    const folder = this.terminals.shell(id)?.cwd;
    const root = this.folder.workspace?.rootPath;
    return folder === undefined || root === undefined ? new Map() : this.#resolve(paths, folder, root);
  }

  /** For each path the file it leads to, or else the project's files that it may mean. */
  async #resolve(paths: string[], folder: string, root: string): Promise<Map<string, MentionTarget[]>> {
    const keyOf = (path: string) => [root, folder, path].join('\n');
    const isKnown = (path: string) => performance.now() - (this.#known.get(keyOf(path))?.at ?? -Infinity) < CACHE_MS;
    const asked = paths.filter((path) => !isKnown(path));
    if (asked.length > 0) {
      const found = await this.#lookUp(asked, folder, root);
      if (this.#known.size > CACHE_SIZE) this.#known.clear();
      for (const path of asked) this.#known.set(keyOf(path), { at: performance.now(), targets: found.get(path) ?? [] });
    }
    return new Map(paths.map((path) => [path, this.#known.get(keyOf(path))?.targets ?? []]));
  }

  async #lookUp(paths: string[], folder: string, root: string): Promise<Map<string, MentionTarget[]>> {
    const target = (path: string): MentionTarget => ({ path, relative: this.folder.relative(path) });
    const candidates = new Map(paths.map((path) => [path, candidatePaths(path, folder, root)]));
    const stamps = await tarvik.fileStamps([...new Set([...candidates.values()].flat())]);
    const there = new Set(stamps.filter((stamp) => stamp.exists).map((stamp) => stamp.path));
    const found = new Map<string, MentionTarget[]>();
    for (const [path, places] of candidates) {
      const place = places.find((candidate) => there.has(candidate));
      if (place) found.set(path, [target(place)]);
    }
    const names = [...new Set(paths.filter((path) => !found.has(path)).map(nameOf))];
    if (names.length === 0) return found;
    const files = new Map((await tarvik.findFilesNamed(names)).map((matches, at) => [names[at], matches]));
    for (const path of paths) {
      if (found.has(path)) continue;
      found.set(
        path,
        endingWith(files.get(nameOf(path)) ?? [], path).map((file) => target(file.path)),
      );
    }
    return found;
  }

  /** At once for a click, else when the pointer rests. */
  showFileCard(event: MouseEvent, mention: FileMention, targets: MentionTarget[], end: FileCard['end']): void {
    clearTimeout(this.#cardTimer);
    const show = () => (this.fileCard = { x: event.clientX, y: event.clientY, end, mention, targets });
    if (event.type === 'click' || event.type === 'mouseup') show();
    else this.#cardTimer = setTimeout(show, CARD_DELAY_MS);
  }

  /** Unless the pointer is in the card by then. */
  dropFileCard(): void {
    clearTimeout(this.#cardTimer);
    this.#cardTimer = setTimeout(() => {
      if (!this.#inCard) this.fileCard = null;
    }, CARD_LINGER_MS);
  }

  hoverFileCard(inside: boolean): void {
    this.#inCard = inside;
    if (inside) clearTimeout(this.#cardTimer);
    else this.dropFileCard();
  }

  closeFileCard(): void {
    clearTimeout(this.#cardTimer);
    this.#inCard = false;
    this.fileCard = null;
  }

  openFileMention(target: MentionTarget, { line, column = 1 }: FileMention): void {
    this.closeFileCard();
    void this.documents.openFile(target.path, line === undefined ? undefined : { line, column, length: 0 });
  }
}
