import { sep } from 'node:path';
import { withoutEscapes } from '../../shared/escapes.ts';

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

  /**
   * Reads why a build was refused. Answers the variants that Gradle wants told apart: none when it no longer has the one
   * that was asked for, and null when it was not about variants.
   */
  learn(root: string, output: string): string[] | null {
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
