import type { ProviderId } from './workspace.ts';

const LABELS: Record<ProviderId, string> = {
  android: 'Android',
  apple: 'Apple',
  flutter: 'Flutter',
  node: 'Node',
  rust: 'Rust',
  go: 'Go',
  python: 'Python',
  generic: 'Folder',
};

/** What people call a kind of project; a kind we do not know is called by its id. */
export function labelOf(provider: string): string {
  return LABELS[provider as ProviderId] ?? provider;
}

const MANIFEST =
  /(?:^|\/)(?:package\.json|pnpm-workspace\.yaml|pubspec\.yaml|Cargo\.toml|go\.(?:mod|work)|pyproject\.toml|settings\.gradle(?:\.kts)?)$/;

/** Whether a file says that its folder is a project, or what can be run there. */
export const isManifest = (path: string) => MANIFEST.test(path) && !path.includes('/node_modules/');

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
