import { join } from 'node:path';
import { isRecord } from '../../shared/is-record.ts';
import { JsonFile } from '../profile/json-file.ts';

type Labels = Record<string, string>;

const LONGEST = 60;

/** One line of at most 60 characters; empty when nothing is left to show. */
export const cleanLabel = (typed: string): string => typed.replace(/\s+/g, ' ').trim().slice(0, LONGEST).trim();

/** The names that the developer has given to worktrees, by their folders. */
export class WorktreeLabels {
  #file: JsonFile<Labels>;
  /** Read once: nobody else writes the file, and lists ask every few seconds. */
  #known: Promise<Labels> | null = null;

  constructor(profile: string) {
    this.#file = new JsonFile(join(profile, 'worktree-names.json'), labelsOf);
  }

  all(): Promise<Labels> {
    return (this.#known ??= this.#file.read());
  }

  /** An empty name takes the old one away. Fails when it cannot be stored; it is shown all the same. */
  async set(path: string, typed: string): Promise<void> {
    const label = cleanLabel(typed);
    const changed = (labels: Labels): Labels => {
      const { [path]: _, ...others } = labels;
      return label ? { ...others, [path]: label } : others;
    };
    await this.#change(changed);
  }

  /** @param now where the worktree of a folder is by now; null where there is none any more */
  async move(now: (path: string) => string | null): Promise<void> {
    await this.#change((labels) =>
      Object.fromEntries(
        Object.entries(labels).flatMap(([path, label]) => {
          const place = now(path);
          return place === null ? [] : [[place, label]];
        }),
      ),
    );
  }

  async #change(changed: (labels: Labels) => Labels): Promise<void> {
    this.#known = this.all().then(changed);
    await this.#file.update(changed);
  }
}

function labelsOf(found: unknown): Labels {
  const entries = Object.entries(isRecord(found) ? found : {});
  return Object.fromEntries(
    entries.flatMap(([path, label]) => {
      const clean = typeof label === 'string' ? cleanLabel(label) : '';
      return clean ? [[path, clean]] : [];
    }),
  );
}
