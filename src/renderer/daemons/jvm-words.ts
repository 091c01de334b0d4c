import type { BuildJvm } from '../../shared/runs.ts';
import { folderName } from '../worktrees/project-list.ts';

const TITLES: Record<string, string> = {
  'gradle-daemon': 'Gradle daemon',
  'kotlin-daemon': 'Kotlin compiler',
  'gradle-worker': 'Build worker',
  'gradle-client': 'Gradle launcher',
};

export function jvmTitle({ kind, detail }: BuildJvm): string {
  const title = TITLES[kind];
  if (title === undefined) return detail ?? 'Language server';
  return kind.endsWith('-daemon') ? `${title} ${detail ?? ''}`.trim() : title;
}

/** For which project it works, and since when it does not. */
export function jvmPlace({ project, busy, ageSeconds, own }: BuildJvm): string {
  const state = busy ? 'working' : `idle ${age(ageSeconds)}`;
  return [project && folderName(project), state, !own && 'not Tarvik’s'].filter(Boolean).join(' · ');
}

function age(seconds: number): string {
  if (seconds < 90) return `${Math.round(seconds)}s`;
  return seconds < 5_400 ? `${Math.round(seconds / 60)}m` : `${Math.round(seconds / 3_600)}h`;
}
