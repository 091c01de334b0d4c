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

/**
 * Where a cross-platform app keeps its native projects. They are looked for by name, and only where the project
 * itself is not already of that kind.
 */
export const PLATFORM_FOLDERS = [
  { folder: 'android', provider: 'android' },
  { folder: 'ios', provider: 'apple' },
  { folder: 'macos', provider: 'apple' },
] as const satisfies { folder: string; provider: ProviderId }[];
