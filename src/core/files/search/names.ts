import { setImmediate as nextTurn } from 'node:timers/promises';
import type { FileMatch } from '../../../shared/files.ts';
import { queryOf, rank } from './ranking.ts';
import { ripgrep } from './ripgrep.ts';

/** The main process is never held up for longer than this (ms). */
const TURN = 8;

/** Every file of a folder that git does not ignore, ready to be searched by name. */
export class Names {
  #paths: string[] = [];
  #lower: string[] = [];
  /** Where the last part of each path begins. */
  #names: number[] = [];
  /** The letters that each path holds, one bit for each: most paths are passed over with one look. */
  #letters: number[] = [];
  /** What was asked last, and every path that answers it: with more letters none can answer that did not before. */
  #last: { query: string; paths: number[] | null } = { query: '', paths: null };

  private constructor(readonly root: string) {}

  static async read(root: string): Promise<Names> {
    const names = new Names(root);
    const listing = ripgrep(root, ['--files', '--null']);
    listing.stderr.resume();
    const failed = new Promise<never>((_, reject) => listing.once('error', reject));
    failed.catch(() => {});
    listing.stdout.setEncoding('utf8');
    const read = async () => {
      let rest = '';
      for await (const part of listing.stdout) {
        const paths = (rest + part).split('\0');
        rest = paths.pop()!;
        for (const path of paths) names.#add(path.slice('./'.length));
      }
    };
    await Promise.race([read(), failed]);
    return names;
  }

  #add(path: string): void {
    const lower = path.toLowerCase();
    this.#paths.push(path);
    // Some letters grow when their case changes; places in both texts must agree.
    this.#lower.push(lower.length === path.length ? lower : path);
    this.#names.push(path.lastIndexOf('/') + 1);
    this.#letters.push(lettersOf(lower));
  }

  /** Whether this is one of the files, or a folder with some of them. */
  has(relative: string): boolean {
    return this.#paths.some((path) => path.startsWith(relative) && (path[relative.length] ?? '/') === '/');
  }

  #match(at: number): FileMatch {
    const relative = this.#paths[at]!;
    return { path: `${this.root}/${relative}`, relative, name: relative.slice(this.#names[at]) };
  }

  /** Paths are pasted as others write them: whole, from a folder on, or as a diff names its two sides. */
  #plain(typed: string): string {
    const text = typed.trim();
    if (text.startsWith(`${this.root}/`)) return text.slice(this.root.length + 1);
    const path = text.replace(/^(?:\.{1,2}\/)+/, '');
    return /^[ab]\/./.test(path) && !this.has(path[0]!) ? path.slice('a/'.length) : path;
  }

  /** The best answers to a query, with what each is worth. */
  async search(typed: string, limit: number): Promise<{ match: FileMatch; worth: number }[]> {
    const text = this.#plain(typed);
    const query = queryOf(text);
    const lower = text.toLowerCase();
    const letters = lettersOf(lower);
    const best: { at: number; worth: number }[] = [];
    let floor = 0;
    const keep = () => {
      best.sort((a, b) => b.worth - a.worth || (this.#paths[a.at]! < this.#paths[b.at]! ? -1 : 1));
      best.length = Math.min(best.length, limit);
      if (best.length === limit) floor = best.at(-1)!.worth;
    };
    const among = lower.startsWith(this.#last.query) ? this.#last.paths : null;
    const answering: number[] = [];
    let turn = performance.now();
    for (let step = 0; step < (among ?? this.#paths).length; step++) {
      const at = among ? among[step]! : step;
      if ((step & 1023) === 0 && performance.now() - turn > TURN) {
        await nextTurn();
        turn = performance.now();
      }
      if ((this.#letters[at]! & letters) !== letters) continue;
      const worth = rank(this.#paths[at]!, this.#lower[at]!, this.#names[at]!, query);
      if (worth <= 0) continue;
      answering.push(at);
      if (worth < floor) continue;
      best.push({ at, worth });
      if (best.length > limit * 8) keep();
    }
    keep();
    this.#last = { query: lower, paths: answering };
    return best.map(({ at, worth }) => ({ match: this.#match(at), worth }));
  }

  /** The files of exactly these names, the least deep first. */
  named(names: string[], perName: number): FileMatch[][] {
    const found = new Map<string, number[]>(names.map((name) => [name, []]));
    for (let at = 0; at < this.#paths.length; at++) found.get(this.#paths[at]!.slice(this.#names[at]))?.push(at);
    const depth = (at: number) => this.#paths[at]!.split('/').length;
    return names.map((name) => {
      const places = found.get(name)!;
      places.sort((a, b) => depth(a) - depth(b) || (this.#paths[a]! < this.#paths[b]! ? -1 : 1));
      return places.slice(0, perName).map((at) => this.#match(at));
    });
  }
}

function lettersOf(lower: string): number {
  let bits = 0;
  for (let at = 0; at < lower.length; at++) {
    const code = lower.charCodeAt(at);
    if (code >= 97 && code <= 122) bits |= 1 << (code - 97);
    else if (code >= 48 && code <= 57) bits |= 1 << 26;
  }
  return bits;
}
