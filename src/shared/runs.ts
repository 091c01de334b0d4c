import type { NativeTaskBatch, SurveyedJvm } from './tasks.ts';
import type { Outcome } from './outcome.ts';
import type { Task } from './workspace.ts';

/** A task as the page lists it; its id stands behind the open checkout's task prefix. */
export type TaskRow = Pick<Task, 'id' | 'name' | 'description' | 'group' | 'providerId' | 'cwd'>;

/** What the consoles said since the last batch; output comes before exits. */
export type TaskBatch = NativeTaskBatch & {
  /** All that runs: told to a page that has just opened, with what was said before it was there. */
  running?: string[];
  /** With it: the commits among them, and their checkouts. */
  commits?: { taskId: string; root: string }[];
  /** Consoles that are empty from here on: a run has begun. */
  cleared?: string[];
  /** How the app fares that a run has launched and goes on following. */
  app?: RunApp;
};

/** A task that would be lost with Tarvik, by the name that people know it by. */
export type TaskAtWork = { id: string; name: string };

export type RunApp = { session: string; state: 'running' | 'ended' | 'crashed' };

export type SyncOutcome = Outcome<{ variants: number; syncMs: number; dependencies: string[] }>;

export type AppLogStart = { ok: true; app: string } | { ok: false; reason: string };

export type BuildJvm = Pick<SurveyedJvm, 'pid' | 'parent' | 'kind' | 'memoryBytes' | 'ageSeconds' | 'stoppable'> & {
  detail: string | null;
  project: string | null;
  busy: boolean | null; // null until it was seen twice
  own: boolean; // started by this program's builds
};

export type DaemonState = { jvms: BuildJvm[]; memoryBytes: number; stopOnQuit: boolean; surveying: boolean };
