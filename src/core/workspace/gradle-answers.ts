import { dirname, join, relative, sep } from 'node:path';
import { withoutEscapes } from '../../shared/escapes.ts';
import { checkoutFolder, gitFolderOf, worktreeRecord } from '../git/checkout-folder.ts';

const PLACE = String.raw`(?:root project '[^']*'|project '(?<module>[^']+)')`;
const AMBIGUOUS = new RegExp(
  String.raw`\btask '(?<task>\w+)' is ambiguous in ${PLACE}\. Candidates are: (?<names>.+)`,
  'i',
);
const MISSING = new RegExp(String.raw`\btask '(?<task>\w+)' not found in ${PLACE}`, 'i');
/** The tasks that exist once for each variant, and are named after it; those that lint is made of are not asked for. */
const TASK = /^(install|assemble|test|lint(?!(?:Analyze|Fix|Report|Vital)[A-Z]))([A-Z]\w*?)((?:UnitTest)?)$/;

export interface Place {
  /** The project's folder. */
  root: string;
  /** Gradle's path of the module; empty for the project itself. */
  module: string;
}

/** What is worth knowing in the next launch: Gradle tells it only with a build that fails. */
export interface KnownVariants {
  /** The project's folder, or its place in its repository. */
  root: string;
  module: string;
  /** The short name, and those that it may mean. */
  name: string;
  names: string[];
}

/** Who keeps it. */
export interface GradleMemory {
  recall(): Promise<KnownVariants[]>;
  /** All that is known of one project, in place of what was. */
  keep(root: string, known: KnownVariants[]): void;
}

interface Answer {
  /** The variants that a shorter name may mean. */
  names: string[];
  /** No build file has changed since: these are all there are. */
  complete: boolean;
}

/**
 * What Gradle has said about the variants of modules. A project's own plugins may add flavours that no build script
 * names; Gradle tells them when a task's name leaves open which one is meant.
 */
export class GradleAnswers {
  #answers = new Map<string, Answer>();
  /** Variants that were built once and are no more. */
  #gone = new Set<string>();
  /** By project: the folders of the plugins that it builds for itself. */
  #plugins = new Map<string, string[]>();
  #memory: GradleMemory | null = null;
  /** Settles when what an earlier launch has heard is known. */
  recalled: Promise<void> = Promise.resolve();

  keepIn(memory: GradleMemory): void {
    this.#memory = memory;
    this.recalled = memory.recall().then((known) => {
      for (const { root, module, name, names } of known)
        this.#answers.set(keyOf(root, module, name), { names, complete: false });
    });
  }

  /**
   * Reads why a build was refused. Answers the variants that Gradle wants told apart: none when it no longer has the one
   * that was asked for, and null when it was not about variants.
   */
  learn(root: string, output: string): string[] | null {
    const names = this.#read(root, output);
    if (names === null) return null;
    this.#memory?.keep(root, this.#knownOf(root));
    this.#share(root);
    return names;
  }

  /** It outlives the worktree in which it was said. */
  #share(root: string): void {
    const own = this.#knownOf(root);
    const shared = placeInRepository(root);
    if (shared === null || own.length === 0) return;
    for (const { module, name, names } of own)
      this.#answers.set(keyOf(shared, module, name), { names, complete: false });
    this.#memory?.keep(shared, this.#knownOf(shared));
  }

  #knownOf(root: string): KnownVariants[] {
    const start = keyOf(root, '');
    return [...this.#answers].flatMap(([key, { names }]) => {
      const [module = '', name = ''] = key.slice(start.length).split('\n');
      return key.startsWith(start) && names.length > 0 ? [{ root, module, name, names }] : [];
    });
  }

  #read(root: string, output: string): string[] | null {
    const text = withoutEscapes(output);
    const { task: gone = '', module: goneIn } = MISSING.exec(text)?.groups ?? {};
    const missing = TASK.exec(gone)?.[2];
    if (missing) {
      this.#forget({ root, module: goneIn ?? '' }, lowerFirst(missing));
      return [];
    }
    const { task = '', module = '', names = '' } = AMBIGUOUS.exec(text)?.groups ?? {};
    const [, verb, short, kind] = TASK.exec(task) ?? [];
    if (!verb || !short) return null;
    const meant = [...names.matchAll(/'(\w+)'/g)]
      .map(([, candidate]) => TASK.exec(candidate!))
      .filter((candidate) => candidate?.[1] === verb && candidate[3] === kind)
      .map((candidate) => lowerFirst(candidate![2]!))
      .filter((name) => isShortFor(lowerFirst(short), name));
    if (meant.length === 0) return null;
    this.#answers.set(keyOf(root, module, lowerFirst(short)), { names: meant, complete: true });
    for (const name of meant) this.#gone.delete(keyOf(root, module, name));
    return meant;
  }

  of(place: Place, name: string): Answer | undefined {
    return keysOf(place, name).flatMap((key) => this.#answers.get(key) ?? [])[0];
  }

  /**
   * What was said of the same module in another worktree of the repository. A branch may have other variants: once Gradle
   * lacks one of these here, none of them counts.
   */
  elsewhere({ root, module }: Place, name: string): Answer | undefined {
    const hasOthers = ['', module].some((each) => [...this.#gone].some((key) => key.startsWith(keyOf(root, each, ''))));
    const shared = hasOthers ? null : placeInRepository(root);
    return shared === null ? undefined : this.of({ root: shared, module }, name);
  }

  isGone(place: Place, name: string): boolean {
    return keysOf(place, name).some((key) => this.#gone.has(key));
  }

  notePlugins(root: string, folders: string[]): void {
    this.#plugins.set(root, folders);
  }

  /** Whether a file is part of a plugin that a project builds for itself. */
  isPlugin(path: string): boolean {
    if (!/\.(?:kts?|java|groovy)$/.test(path) || path.includes('/build/')) return false;
    return [...this.#plugins.values()].flat().some((folder) => path.startsWith(folder + sep));
  }

  /** A build file has changed: there may be more variants than it said. */
  doubt(): void {
    for (const answer of this.#answers.values()) answer.complete = false;
  }

  #forget({ root, module }: Place, name: string): void {
    this.#gone.add(keyOf(root, module, name));
    for (const [key, answer] of this.#answers) {
      if (key.startsWith(keyOf(root, module, ''))) answer.names = answer.names.filter((each) => each !== name);
    }
  }
}

const keyOf = (...parts: string[]) => parts.join('\n');

/** The same for a project in each worktree of its repository; null outside of any. */
function placeInRepository(root: string): string | null {
  const checkout = checkoutFolder(root);
  if (checkout === null) return null;
  const record = worktreeRecord(checkout);
  const shared = record === null ? gitFolderOf(checkout) : dirname(dirname(record));
  return join(shared, relative(checkout, root));
}

/** The task of a module that is the only one may be asked of the whole project. */
const keysOf = ({ root, module }: Place, name: string) => [keyOf(root, module, name), keyOf(root, '', name)];
const lowerFirst = (word: string) => word.charAt(0).toLowerCase() + word.slice(1);

/** Gradle takes "freeDebug" for "freeDemoDebug" too; what ends otherwise, "debugAndroidTest", is another thing. */
export function isShortFor(short: string, name: string): boolean {
  const words = (text: string) => text.split(/(?=[A-Z])/).map((word) => word.toLowerCase());
  const wanted = words(short);
  const given = words(name);
  if (name === short || given.at(-1) !== wanted.at(-1)) return false;
  let found = 0;
  for (const word of given) if (word === wanted[found]) found += 1;
  return found === wanted.length;
}
