import { join, resolve } from 'node:path';
import { blocksOf, bodyOf, quoted, withoutComments } from './gradle-script.ts';
import { readProjectFile } from './project-files.ts';

export interface GradleModule {
  /** Gradle's path, ":feature:home"; empty for the project itself. */
  path: string;
  /** Its folder, relative to the project's. */
  directory: string;
  kind: 'application' | 'library';
  script: string;
}

const CATALOGUE = 'gradle/libs.versions.toml';
const NAMES = (name: string) => [`${name}.gradle.kts`, `${name}.gradle`];

async function readFirst(folder: string, names: string[]): Promise<string | null> {
  for (const name of names) {
    const text = await readProjectFile(join(folder, name));
    if (text !== null) return text;
  }
  return null;
}

/** The Android modules of a Gradle build, in the order of its settings; a folder without settings has none. */
export async function androidModules(root: string): Promise<GradleModule[]> {
  const settings = await readFirst(root, NAMES('settings'));
  if (settings === null) return [];
  const catalogue = (await readProjectFile(join(root, CATALOGUE))) ?? '';
  const aliases = pluginAliases(catalogue);
  const places = new Map([['', ''], ...modulePlaces(withoutComments(settings))]);
  const modules = await Promise.all(
    [...places].map(async ([path, directory]): Promise<GradleModule | null> => {
      const text = await readFirst(join(root, directory), [...NAMES('build'), ...NAMES(path.split(':').at(-1)!)]);
      const script = withoutComments(text ?? '');
      const kind = kindOf(script, aliases);
      return kind && { path, directory, kind, script };
    }),
  );
  return modules.filter((module) => module !== null);
}

/** The folders of the plugins that a build makes for itself. */
export async function pluginFolders(root: string): Promise<string[]> {
  const settings = withoutComments((await readFirst(root, NAMES('settings'))) ?? '');
  const included = [...settings.matchAll(/\bincludeBuild\b\s*\(?\s*(["'][^"'\n]+["'])/g)];
  return ['buildSrc', ...included.flatMap((call) => quoted(call[1]!))].map((folder) => resolve(root, folder));
}

/** Gradle's path of each module and its folder. */
function modulePlaces(settings: string): [string, string][] {
  const included = [...settings.matchAll(/\binclude\b\s*(\([^)]*\)?|(?:\s*["'][^"'\n]*["']\s*,?)+)/g)]
    .flatMap((call) => quoted(call[1]!))
    .map((path) => `:${path.replace(/^:/, '')}`);
  const moved = new Map(
    [...settings.matchAll(/project\(\s*["'](:?[^"']+)["']\s*\)\.projectDir\s*=\s*([^\n]+)/g)].map((move) => [
      `:${move[1]!.replace(/^:/, '')}`,
      quoted(move[2]!).at(-1),
    ]),
  );
  return included.map((path) => [path, moved.get(path) ?? path.slice(1).replaceAll(':', '/')]);
}

/** The versions that a catalogue names, as a build script writes their names. */
export async function catalogueVersions(root: string): Promise<Map<string, string>> {
  const catalogue = (await readProjectFile(join(root, CATALOGUE))) ?? '';
  const versions = /^\[versions\]\s*$([\s\S]*?)(?=^\[|$(?![\s\S]))/m.exec(catalogue)?.[1] ?? '';
  const entries = versions.matchAll(/^[^\S\n]*([\w.-]+)\s*=\s*["']([^"'\n]+)/gm);
  return new Map([...entries].map(([, alias, version]) => [alias!.replaceAll(/[-_]/g, '.'), version!]));
}

/** A version catalogue's short names for plugins, written as a build script writes them. */
function pluginAliases(catalogue: string): Map<string, string> {
  const plugins = /^\[plugins\]\s*$([\s\S]*?)(?=^\[|$(?![\s\S]))/m.exec(catalogue)?.[1] ?? '';
  const entries = plugins.matchAll(/^[^\S\n]*([\w.-]+)\s*=\s*(?:\{[^}\n]*?\bid\s*=\s*)?["']([^"':\n]+)/gm);
  return new Map([...entries].map(([, alias, id]) => [alias!.replaceAll(/[-_]/g, '.'), id!]));
}

/** What a module builds by its plugins; a project's own plugins are usually named like the ones they wrap. */
function kindOf(script: string, aliases: Map<string, string>): GradleModule['kind'] | null {
  const ids = appliedPlugins(script, aliases);
  if (ids.some((id) => /(?:^|\.)android\.application(?:\.|$)/.test(id))) return 'application';
  const library = /(?:^|\.)android\.(?:library|dynamic-feature|feature|test|kotlin\.multiplatform\.library)(?:\.|$)/;
  return ids.some((id) => library.test(id)) ? 'library' : null;
}

/** `apply plugin: "x"`, `apply(plugin = "x")`, `apply { plugin("x") }`, `plugins.apply("x")`. */
const APPLICATION = /\b(?:plugin\s*[:=(]?|(?:plugins|pluginManager)\.apply\()\s*(["'][^"'\n]+["'])/g;

/** The plugins that a script applies to its own module: not those it only names, or hands on to others. */
function appliedPlugins(script: string, aliases: Map<string, string>): string[] {
  const declared = bodyOf(script, 'plugins')
    .split(/[\n;]/)
    .filter((line) => !/apply\s*\(?\s*false/.test(line))
    .join('\n');
  const named = [...declared.matchAll(/alias\(?\s*\w+\.plugins\.([\w.]+)/g)].map(([, alias]) => aliases.get(alias!));
  const called = [...outsideBlocks(script).matchAll(APPLICATION)].flatMap((call) => quoted(call[1]!));
  return [...quoted(declared), ...named, ...called].filter((id) => id !== undefined);
}

/** What a script does itself, also where it depends on a condition, or on a few inside one another. */
function outsideBlocks(script: string, levels = 8): string {
  const parts: string[] = [];
  let from = 0;
  for (const { head, body } of blocksOf(script)) {
    const at = script.indexOf(`{${body}}`, from);
    const isOwn = levels > 0 && /^(?:if|else|apply)\b/.test(head);
    parts.push(script.slice(from, at), isOwn ? `\n${outsideBlocks(body, levels - 1)}\n` : '');
    from = at + body.length + 2;
  }
  return parts.join('') + script.slice(from);
}
