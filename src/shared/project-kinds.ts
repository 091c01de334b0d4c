import type { Task } from './workspace.ts';

interface Kind {
  /** What people call it. */
  label: string;
  /** The files by which a folder is a project of this kind, and what one of them must say. */
  manifests?: readonly string[];
  says?: RegExp;
  /** A project that lists the ones inside it as its parts: they are built with it, and are none themselves. */
  holds?: { file: string; says?: RegExp };
  toolchain?: { name: string; program: string };
  /** What its program lets one run, in the order in which it is shown. */
  tasks?: Readonly<Record<string, Task['group']>>;
}

/**
 * Every kind of project; the first that fits a folder is what it is called. One that its files tell, and whose program
 * has always the same tasks, needs no more than its lines here.
 */
const KINDS = {
  flutter: {
    label: 'Flutter',
    manifests: ['pubspec.yaml'],
    says: /^[^\S\n]+sdk:\s*flutter\b/m,
    toolchain: { name: 'Flutter', program: 'flutter' },
    tasks: { run: 'run', 'build apk': 'build', analyze: 'test', test: 'test', clean: 'clean' },
  },
  android: { label: 'Android', manifests: ['settings.gradle', 'settings.gradle.kts'] },
  apple: { label: 'Apple' },
  rust: {
    label: 'Rust',
    manifests: ['Cargo.toml'],
    holds: { file: 'Cargo.toml', says: /^\[workspace\]/m },
    toolchain: { name: 'Rust', program: 'cargo' },
    tasks: { build: 'build', check: 'build', run: 'run', test: 'test', clean: 'clean' },
  },
  go: {
    label: 'Go',
    manifests: ['go.mod'],
    holds: { file: 'go.work' },
    toolchain: { name: 'Go', program: 'go' },
    tasks: { 'build ./...': 'build', 'run .': 'run', 'test ./...': 'test', clean: 'clean' },
  },
  python: {
    label: 'Python',
    manifests: ['pyproject.toml'],
    toolchain: { name: 'Python', program: 'python3' },
    tasks: { '-m build': 'build', '-m pytest': 'test' },
  },
  node: {
    label: 'Node',
    manifests: ['package.json'],
    holds: { file: 'package.json', says: /"workspaces"\s*:/ },
    toolchain: { name: 'Node.js', program: 'node' },
  },
  generic: { label: 'Folder' },
} as const satisfies Record<string, Kind>;

export type ProviderId = keyof typeof KINDS;
export const PROJECT_KINDS: Readonly<Record<ProviderId, Kind>> = KINDS;

/** What people call a kind of project; a kind we do not know is called by its id. */
export const labelOf = (provider: string): string => PROJECT_KINDS[provider as ProviderId]?.label ?? provider;

const MANIFESTS = new Set([
  ...Object.values(PROJECT_KINDS).flatMap(({ manifests = [], holds }) => [
    ...manifests,
    ...(holds ? [holds.file] : []),
  ]),
  // It says which packages belong together.
  'pnpm-workspace.yaml',
  // They say whether what Gradle builds is an app.
  'build.gradle',
  'build.gradle.kts',
]);

/** Whether a file says that its folder is a project, or what can be run there. */
export const isManifest = (path: string): boolean =>
  MANIFESTS.has(path.slice(path.lastIndexOf('/') + 1)) && !path.includes('/node_modules/');

const BUILD_FILE = /(?:\.gradle(?:\.kts)?|\.versions\.toml|\/project\.pbxproj|\.xcscheme|\.xcworkspacedata)$/;

/** Whether a file decides in which variants something is built. */
export const isBuildFile = (path: string) => BUILD_FILE.test(path);

/**
 * Where a cross-platform app keeps its native projects. They are looked for by name, and only where the project
 * itself is not already of that kind.
 */
export const PLATFORM_FOLDERS = [
  { folder: 'android', provider: 'android' },
  { folder: 'ios', provider: 'apple' },
  { folder: 'macos', provider: 'apple' },
] as const satisfies { folder: string; provider: ProviderId }[];
