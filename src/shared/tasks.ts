export type TaskStart = { ok: boolean; busy: boolean; error: string | null }; // busy: that id runs already
export type TaskEnd = {
  taskId: string;
  code: number | null; // null: ended by a signal
  cancelled: boolean;
  name?: string; // where it could be taken for another's end
};
export type NativeTaskBatch = {
  output: {
    taskId: string;
    stream: 'system' | 'stdout' | 'stderr';
    chunk: string;
    folder?: string; // where the program runs: places that it names lead from there
  }[];
  exits: TaskEnd[];
  problems: BuildProblem[];
  resets: string[]; // task ids whose problems end
};
export type BuildProblem = {
  file: string;
  line: number;
  column: number; // absolute path; both from 1
  severity: 'error' | 'warning' | 'info';
  message: string;
  source: string;
  taskId: string;
};
/** What programs started by one Tarvik find in their environment. Build daemons keep the one in which they were started. */
export const BUILD_OWNER = 'TARVIK_BUILD_OWNER';

export type SurveyedJvm = {
  pid: number;
  parent: number;
  kind: 'gradle-daemon' | 'kotlin-daemon' | 'gradle-client' | 'gradle-worker' | string;
  detail?: string; // Gradle daemon: its Gradle version
  project?: string; // absolute folder a Gradle daemon works on
  owner?: string; // the BUILD_OWNER of its environment
  memoryBytes: number;
  ageSeconds: number;
  cpuSeconds: number;
  stoppable: boolean;
};
