import { readdir } from 'node:fs/promises';
import { join, relative } from 'node:path';
import type { Task } from '../../shared/workspace.ts';
import { readProjectFile } from './project-files.ts';

/** A script of a package; `folder` is where it runs, "" being the project's own. */
interface PackageScript {
  folder: string;
  name: string;
  group: Task['group'];
  command: string;
}

/** The package manager whose lock file lies beside the scripts runs them. */
const MANAGERS = { 'pnpm-lock.yaml': 'pnpm', 'yarn.lock': 'yarn', 'bun.lock': 'bun', 'bun.lockb': 'bun' };

interface Manifest {
  scripts?: Record<string, unknown>;
  workspaces?: unknown;
}

/** The scripts of a project and of the packages it is made of; what one runs all day comes first. */
export async function packageScripts(root: string): Promise<PackageScript[]> {
  const manifest = await readManifest(root);
  const files = await readdir(root).catch((): string[] => []);
  const command = Object.entries(MANAGERS).find(([lock]) => files.includes(lock))?.[1] ?? 'npm';
  const members = await packageFolders(root, await memberPatterns(root, manifest));
  const lists = await Promise.all(
    ['', ...members].map(async (folder) => {
      const { scripts = {} } = folder ? await readManifest(join(root, folder)) : manifest;
      return scriptNames(scripts).map((name) => ({ folder, name, group: groupOf(name), command }));
    }),
  );
  return lists.flat();
}

/** Without those that run by themselves before or after another; the plainest names first. */
function scriptNames(scripts: Record<string, unknown>): string[] {
  const names = Object.keys(scripts).filter((name) => typeof scripts[name] === 'string');
  const isHook = (name: string) => /^(?:pre|post)./.test(name) && names.includes(name.replace(/^(?:pre|post)/, ''));
  const rank = (name: string) => (MEANT.includes(name) ? MEANT.indexOf(name) : MEANT.length);
  return names.filter((name) => !isHook(name)).sort((a, b) => rank(a) - rank(b));
}

/** What people mean by "run" and "build", before any name that says more. */
const MEANT = ['dev', 'develop', 'start', 'serve', 'build', 'compile', 'bundle'];

/** By the whole words of a script's name; the first group that has one of them. */
const GROUPS: [Task['group'], Set<string>][] = [
  ['clean', new Set(['clean', 'clear'])],
  // They reach further than this machine, or change the project.
  ['other', new Set(['deploy', 'publish', 'release', 'upload', 'eject', 'migrate', 'seed', 'install', 'reset'])],
  [
    'test',
    new Set([
      ...['test', 'tests', 'spec', 'specs', 'e2e', 'coverage', 'check', 'lint', 'typecheck', 'types', 'type', 'tsc'],
      ...['format', 'fmt', 'prettier', 'eslint', 'verify', 'validate', 'audit'],
    ]),
  ],
  ['build', new Set(['build', 'compile', 'bundle', 'package', 'dist'])],
  ['run', new Set(['dev', 'develop', 'start', 'serve', 'server', 'run', 'watch', 'preview', 'storybook'])],
];

function groupOf(name: string): Task['group'] {
  const words = name
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .split(/[^a-z\d]+/);
  return GROUPS.find(([, known]) => words.some((word) => known.has(word)))?.[0] ?? 'other';
}

/** How a project names the folders of its packages. */
async function memberPatterns(root: string, { workspaces }: Manifest): Promise<string[]> {
  const pnpm = await readProjectFile(join(root, 'pnpm-workspace.yaml'));
  if (pnpm !== null) {
    const { parse } = await import('yaml');
    try {
      return texts(parse(pnpm)?.packages);
    } catch {
      return [];
    }
  }
  return texts(Array.isArray(workspaces) ? workspaces : Object(workspaces).packages);
}

const texts = (value: unknown) =>
  Array.isArray(value) ? value.filter((item): item is string => typeof item === 'string') : [];

/**
 * Whoever wrote the project wrote these too, and they are tried on opening: with a few wildcards in one name, a folder
 * with a fitting name keeps the whole window busy for ever; from outside come only folders that are left out anyway.
 */
const isPlain = (pattern: string) => !/[*+{(][^/]*[*+{(][^/]*[*+{(]|^!?\/|\.\.\//.test(pattern);

async function packageFolders(root: string, patterns: string[]): Promise<string[]> {
  const plain = patterns.filter(isPlain);
  if (plain.length === 0) return [];
  const { glob } = await import('tinyglobby');
  const manifests = plain.map((pattern) => `${pattern.replace(/\/$/, '')}/package.json`);
  const found = await glob(manifests, {
    cwd: root,
    ignore: ['**/node_modules/**'],
    expandDirectories: false,
    // A link to "/" would have it walk through the whole disk.
    followSymbolicLinks: !plain.some((pattern) => pattern.includes('**')),
  });
  const folders = found.map((manifest) => relative(root, join(root, manifest, '..')));
  // A package is a part of its project, never of what lies around it.
  return folders.filter((folder) => folder && !folder.startsWith('..')).sort();
}

async function readManifest(folder: string): Promise<Manifest> {
  try {
    const text = await readProjectFile(join(folder, 'package.json'));
    return Object(JSON.parse((text ?? '{}').replace(/^\uFEFF/, '')));
  } catch {
    // One in the middle of an edit lists nothing for the moment.
    return {};
  }
}
