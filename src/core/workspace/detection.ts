import { readdir } from 'node:fs/promises';
import { basename, join, relative, sep } from 'node:path';
import { PLATFORM_FOLDERS } from '../../shared/providers.ts';
import type { DetectedProject, ProviderId } from '../../shared/workspace.ts';
import { IgnoreRules } from '../files/ignored.ts';
import { isAppleContainer } from './apple-variants.ts';
import { androidModules } from './gradle-project.ts';
import { readProjectFile } from './project-files.ts';

interface Folder {
  path: string;
  files: string[];
  folders: string[];
}

interface Provider {
  id: ProviderId;
  /** The files by which it knows a project of its kind; none when the folder is not one. */
  markers(folder: Folder): string[] | Promise<string[]>;
  /** Whether a project lists the ones inside it as its parts: they are built with it, and are none themselves. */
  holds?(project: Folder): boolean | Promise<boolean>;
}

const either = (folder: Folder, ...names: string[]) => folder.files.filter((name) => names.includes(name));
const read = async (folder: Folder, name: string) => (await readProjectFile(join(folder.path, name))) ?? '';

/** The first that matches a folder gives the project its kind. */
const PROVIDERS: Provider[] = [
  {
    id: 'flutter',
    markers: async (folder) => {
      const found = either(folder, 'pubspec.yaml');
      return found.length && /^[^\S\n]+sdk:\s*flutter\b/m.test(await read(folder, 'pubspec.yaml')) ? found : [];
    },
  },
  {
    id: 'android',
    markers: async (folder) => {
      const settings = either(folder, 'settings.gradle', 'settings.gradle.kts');
      return settings.length && (await androidModules(folder.path)).length ? settings : [];
    },
  },
  { id: 'apple', markers: ({ files, folders }) => [...folders, ...files].filter(isAppleContainer) },
  {
    id: 'rust',
    markers: (folder) => either(folder, 'Cargo.toml'),
    holds: async (folder) => /^\[workspace\]/m.test(await read(folder, 'Cargo.toml')),
  },
  { id: 'go', markers: (folder) => either(folder, 'go.mod'), holds: (folder) => folder.files.includes('go.work') },
  { id: 'python', markers: (folder) => either(folder, 'pyproject.toml') },
  {
    id: 'node',
    markers: (folder) => either(folder, 'package.json'),
    holds: async (folder) =>
      folder.files.includes('pnpm-workspace.yaml') || /"workspaces"\s*:/.test(await read(folder, 'package.json')),
  },
];

const BUILT = new Set([
  'node_modules',
  'build',
  'dist',
  'out',
  'target',
  'bin',
  'obj',
  'Pods',
  'Carthage',
  'DerivedData',
]);

/** The projects in a folder, down to `depth` levels below it; the folder itself is one when there is no other. */
export async function detectProjects(root: string, depth: number): Promise<DetectedProject[]> {
  const rules = new IgnoreRules(root);
  const found = await projectsBelow(root, depth, rules).finally(() => rules.end());
  return found.length > 0 ? found : [projectAt(root, root, [{ id: 'generic', markers: [] }])];
}

async function projectsBelow(root: string, depth: number, rules: IgnoreRules): Promise<DetectedProject[]> {
  const found: DetectedProject[] = [];
  let level: { path: string; held: ReadonlySet<ProviderId> }[] = [{ path: root, held: new Set() }];
  for (let below = 0; below <= depth && level.length > 0; below += 1) {
    const looked = await Promise.all(level.map(({ path, held }) => look(root, path, held)));
    found.push(...looked.flatMap(({ project }) => project ?? []));
    const next = looked.flatMap(({ inside }) => inside);
    const pathOf = ({ path }: { path: string }) => relative(root, path);
    const ignored = below < depth ? await rules.ignored(next.map(pathOf)) : null;
    level = next.filter((folder) => !ignored?.has(pathOf(folder)));
  }
  return found;
}

/** The project of one kind in exactly this folder. */
export async function detectOne(root: string, path: string, providerId: ProviderId): Promise<DetectedProject[]> {
  const folder = await list(path);
  const markers = folder ? await PROVIDERS.find(({ id }) => id === providerId)!.markers(folder) : [];
  return markers.length ? [projectAt(root, path, [{ id: providerId, markers }])] : [];
}

async function look(root: string, path: string, held: ReadonlySet<ProviderId>) {
  const folder = await list(path);
  if (!folder) return { project: null, inside: [] };
  const asked = PROVIDERS.filter(({ id }) => !held.has(id));
  const matches = (
    await Promise.all(asked.map(async (provider) => ({ provider, markers: await provider.markers(folder) })))
  ).filter(({ markers }) => markers.length > 0);
  const holding = await Promise.all(
    matches.map(async ({ provider }) => ((await provider.holds?.(folder)) ? provider.id : [])),
  );
  const kinds = matches.map(({ provider }) => provider.id);
  const askedForByName = PLATFORM_FOLDERS.filter(({ provider }) => kinds.length > 0 && !kinds.includes(provider));
  const inside = folder.folders
    .filter((name) => !name.startsWith('.') && !BUILT.has(name) && !isAppleContainer(name))
    .filter((name) => !askedForByName.some(({ folder }) => folder === name))
    .map((name) => ({ path: join(path, name), held: new Set([...held, ...holding.flat()]) }));
  const found = matches.map(({ provider, markers }) => ({ id: provider.id, markers }));
  return { project: found.length ? projectAt(root, path, found) : null, inside };
}

async function list(path: string): Promise<Folder | null> {
  const entries = await readdir(path, { withFileTypes: true }).catch(() => null);
  if (!entries) return null;
  const names = (wanted: boolean) =>
    entries.filter((entry) => entry.isDirectory() === wanted).map((entry) => entry.name);
  return { path, files: names(false).sort(), folders: names(true).sort() };
}

function projectAt(root: string, path: string, found: { id: ProviderId; markers: string[] }[]): DetectedProject {
  const [first] = found as [(typeof found)[0]];
  return {
    id: relative(root, path).split(sep).join('/') || '.',
    name: basename(path),
    rootPath: path,
    primary: { providerId: first.id, confidence: first.id === 'generic' ? 0 : 1, markers: first.markers },
    matches: found.map(({ id }) => ({ providerId: id })),
  };
}
