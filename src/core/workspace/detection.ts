import { readdir } from 'node:fs/promises';
import { basename, join, relative, sep } from 'node:path';
import { PLATFORM_FOLDERS, PROJECT_KINDS, type ProviderId } from '../../shared/project-kinds.ts';
import type { DetectedProject } from '../../shared/workspace.ts';
import { IgnoreRules } from '../files/ignored.ts';
import { isAppleContainer } from './apple-variants.ts';
import { androidModules } from './gradle-project.ts';
import { readProjectFile } from './project-files.ts';

interface Folder {
  path: string;
  files: string[];
  folders: string[];
}

const read = async (folder: Folder, name: string) => (await readProjectFile(join(folder.path, name))) ?? '';
const says = async (folder: Folder, name: string, what: RegExp | undefined) =>
  !what || what.test(await read(folder, name));

/** The files by which a folder is a project of this kind; none when it is not one. */
async function markersOf(folder: Folder, kind: ProviderId): Promise<string[]> {
  if (kind === 'apple') return [...folder.folders, ...folder.files].filter(isAppleContainer);
  const { manifests = [], says: wanted } = PROJECT_KINDS[kind];
  const found = folder.files.filter((name) => manifests.includes(name));
  if (!found[0] || !(await says(folder, found[0], wanted))) return [];
  // Gradle builds much that is no app.
  return kind === 'android' && (await androidModules(folder.path)).length === 0 ? [] : found;
}

/** Whether a project of this kind lists the ones inside it as its parts. */
async function holdsOthers(folder: Folder, kind: ProviderId): Promise<boolean> {
  if (kind === 'node' && folder.files.includes('pnpm-workspace.yaml')) return true;
  const { holds } = PROJECT_KINDS[kind];
  return holds !== undefined && folder.files.includes(holds.file) && says(folder, holds.file, holds.says);
}

const ALL = Object.keys(PROJECT_KINDS) as ProviderId[];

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
  const markers = folder ? await markersOf(folder, providerId) : [];
  return markers.length ? [projectAt(root, path, [{ id: providerId, markers }])] : [];
}

async function look(root: string, path: string, held: ReadonlySet<ProviderId>) {
  const folder = await list(path);
  if (!folder) return { project: null, inside: [] };
  const asked = ALL.filter((id) => !held.has(id));
  const matches = (await Promise.all(asked.map(async (id) => ({ id, markers: await markersOf(folder, id) })))).filter(
    ({ markers }) => markers.length > 0,
  );
  const holding = await Promise.all(matches.map(async ({ id }) => ((await holdsOthers(folder, id)) ? id : [])));
  const kinds = matches.map(({ id }) => id);
  const askedForByName = PLATFORM_FOLDERS.filter(({ provider }) => kinds.length > 0 && !kinds.includes(provider));
  const inside = folder.folders
    .filter((name) => !name.startsWith('.') && !BUILT.has(name) && !isAppleContainer(name))
    .filter((name) => !askedForByName.some(({ folder }) => folder === name))
    .map((name) => ({ path: join(path, name), held: new Set([...held, ...holding.flat()]) }));
  return { project: matches.length ? projectAt(root, path, matches) : null, inside };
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
