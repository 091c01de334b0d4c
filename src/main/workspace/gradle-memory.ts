import { join } from 'node:path';
import type { GradleMemory, KnownVariants } from '../../core/workspace/gradle-answers.ts';
import { isRecord } from '../../shared/is-record.ts';
import { JsonFile } from '../profile/json-file.ts';

/** Worktrees come and go; those that one works in are among the newest. */
const MOST = 200;

/** What Gradle has said of the variants of projects, from one launch to the next. */
export function gradleMemory(profile: string): GradleMemory {
  const file = new JsonFile(join(profile, 'gradle-variants.json'), knownIn);
  return {
    recall: () => file.read(),
    keep(root, known) {
      const change = (all: KnownVariants[]) => [...all.filter((one) => one.root !== root), ...known].slice(-MOST);
      // What cannot be stored is known until the end of this launch.
      file.update(change).catch(() => {});
    },
  };
}

const knownIn = (found: unknown): KnownVariants[] =>
  (Array.isArray(found) ? found : []).flatMap((entry) => {
    const { root, module, name, names } = isRecord(entry) ? entry : {};
    if (typeof root !== 'string' || typeof module !== 'string' || typeof name !== 'string') return [];
    const isName = (text: unknown) => typeof text === 'string' && /^\w+$/.test(text);
    return Array.isArray(names) && names.length > 0 && names.every(isName) ? [{ root, module, name, names }] : [];
  });
