/** Watches what builds leave behind: Gradle's and Kotlin's idle processes, each of which may hold a gigabyte. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { BuildJvm, DaemonState } from '../../shared/runs.ts';
import type { SurveyedJvm } from '../../shared/tasks.ts';

const SLOW_SURVEY_MS = 20_000;
const FAST_SURVEY_MS = 2_000;
/** A build that has just begun has no daemon yet. */
const QUIET_AFTER_LAUNCH_MS = 120_000;
const TRIM_GRACE_MS = 2_000;
const QUIT_GRACE_MS = 1_500;
/** How long one must look at quit to tell a working process from an idle one. */
const LAST_LOOK_MS = 1_000;
/** CPU-seconds between two surveys from which a process works. */
const BUSY_CPU_SECONDS = 0.25;
/** Two readings of one process's start differ by this at most. */
const SAME_START_MS = 3_000;

interface Core {
  buildJvms(): Promise<SurveyedJvm[]>;
  stopBuildJvms(pids: number[], graceMs?: number): Promise<number>;
}

interface Seen {
  jvm: SurveyedJvm;
  startedAt: number;
  /** Null until it was seen twice, unless it is plain from where it stands. */
  busy: boolean | null;
  activeAt: number;
}

export class DaemonService {
  #seen = new Map<number, Seen>();
  /** Gradle versions that had more than one idle daemon at the last look. */
  #duplicated = new Set<string>();
  #pass: Promise<void> | null = null;
  #timer: NodeJS.Timeout | undefined;
  #cadence = 0;
  #watching = false;
  #stopOnQuit = true;
  #lastLaunch = -Infinity;
  #areShellsBuilding = false;

  /** @param owner what the environment of our own builds says, and with it that of the daemons they start */
  constructor(
    private native: () => Core,
    private push: (state: DaemonState) => void,
    readonly owner: string,
  ) {}

  /** A program was started; builds are looked at now, and once more when they have ended. */
  noteLaunch(command: string, ended: Promise<unknown>): void {
    if (!/(^|\/)(gradle|gradlew|gradlew\.bat)$/.test(command.replaceAll('\\', '/'))) return;
    this.#lastLaunch = Date.now();
    this.#survey(this.#watching ? FAST_SURVEY_MS : SLOW_SURVEY_MS);
    void ended.then(() => this.survey());
  }

  /** Most builds are typed into a shell, or started by an agent in one: their beginning and their end are seen there. */
  noteShells(areBuilding: boolean): void {
    if (areBuilding === this.#areShellsBuilding) return;
    this.#areShellsBuilding = areBuilding;
    this.#lastLaunch = Date.now();
    this.#survey(this.#watching ? FAST_SURVEY_MS : SLOW_SURVEY_MS);
  }

  get state(): DaemonState {
    const jvms = [...this.#seen.values()].map((seen): BuildJvm => {
      const { pid, parent, kind, detail = null, project = null, memoryBytes, ageSeconds, stoppable } = seen.jvm;
      const { busy } = seen;
      return { pid, parent, kind, detail, project, memoryBytes, ageSeconds, stoppable, busy, own: this.#isOwn(seen) };
    });
    const memoryBytes = jvms.reduce((sum, jvm) => sum + jvm.memoryBytes, 0);
    return { jvms, memoryBytes, stopOnQuit: this.#stopOnQuit, surveying: this.#cadence > 0 };
  }

  async refresh(): Promise<DaemonState> {
    await this.survey();
    return this.state;
  }

  /** The list is on screen, or no longer. */
  watch(on: boolean): void {
    this.#watching = on;
    if (on) this.#survey(FAST_SURVEY_MS);
    else this.#repeat(this.#lastLaunch > 0 ? SLOW_SURVEY_MS : 0);
  }

  setStopOnQuit(on: boolean): void {
    this.#stopOnQuit = on;
    this.push(this.state);
  }

  /** Answers how many have ended. Only our own are: what the page names may have gone, or be another program by now. */
  async stop(pids: readonly number[]): Promise<number> {
    const named = new Map(pids.map((pid) => [pid, this.#seen.get(pid)]));
    await this.survey();
    const still = [...this.#seen.values()].filter((seen) => {
      const before = named.get(seen.jvm.pid);
      return before !== undefined && this.#isStoppable(seen) && isSame(before, seen);
    });
    const stopped = still.length > 0 ? await this.native().stopBuildJvms(still.map(({ jvm }) => jvm.pid)) : 0;
    await this.survey();
    return stopped;
  }

  stopOwn(): Promise<number> {
    return this.stop([...this.#seen.values()].filter((seen) => this.#isStoppable(seen)).map(({ jvm }) => jvm.pid));
  }

  /**
   * Once our tasks and shells have ended: whoever still works then works for somebody else, for an editor builds in our
   * daemon as soon as in its own.
   */
  async stopForQuit(): Promise<void> {
    this.#repeat(0);
    if (!this.#stopOnQuit) return;
    await this.survey();
    const isAnyOurs = () => [...this.#seen.values()].some((seen) => this.#isStoppable(seen));
    if (!isAnyOurs()) return;
    await sleep(LAST_LOOK_MS);
    await this.survey();
    const works = (pid: number) => this.#seen.get(pid)?.busy === true;
    const idle = [...this.#seen.values()].filter(
      // A compiler at rest belongs to a build that may need it next.
      (seen) => this.#isStoppable(seen) && seen.busy === false && !works(seen.jvm.parent),
    );
    const pids = idle.map(({ jvm }) => jvm.pid);
    if (pids.length > 0) await this.native().stopBuildJvms(pids, QUIT_GRACE_MS);
  }

  #isOwn({ jvm }: Seen): boolean {
    return jvm.owner === this.owner && (jvm.kind === 'gradle-daemon' || jvm.kind === 'kotlin-daemon');
  }

  #isStoppable(seen: Seen): boolean {
    return seen.jvm.stoppable && this.#isOwn(seen);
  }

  #survey(cadence: number): void {
    this.#repeat(cadence);
    void this.survey();
  }

  #repeat(cadence: number): void {
    if (cadence === this.#cadence) return;
    clearInterval(this.#timer);
    this.#cadence = cadence;
    if (cadence > 0) this.#timer = setInterval(() => void this.survey(), cadence);
  }

  /** Looks at the machine's processes. One that fails keeps what was known. */
  survey(): Promise<void> {
    return (this.#pass ??= this.#look()
      .catch(() => {})
      .finally(() => (this.#pass = null)));
  }

  async #look(): Promise<void> {
    const listed = await this.native().buildJvms();
    const now = Date.now();
    const before = this.#seen;
    this.#seen = new Map(
      listed.map((jvm) => {
        // A daemon stands in a project's folder only while it builds there, and may wait for long without computing.
        const builds = jvm.kind === 'gradle-daemon' && jvm.project !== undefined;
        const seen: Seen = { jvm, startedAt: now - jvm.ageSeconds * 1_000, busy: builds || null, activeAt: now };
        const last = before.get(jvm.pid);
        if (last && isSame(last, seen)) {
          seen.busy = builds || jvm.cpuSeconds - last.jvm.cpuSeconds >= BUSY_CPU_SECONDS;
          if (!seen.busy) seen.activeAt = last.activeAt;
        }
        return [jvm.pid, seen];
      }),
    );
    const isQuiet = listed.length === 0 && now - this.#lastLaunch >= QUIET_AFTER_LAUNCH_MS;
    if (isQuiet && !this.#watching) this.#repeat(0);
    this.push(this.state);
    // A build that has just begun may be about to take one of the idle daemons.
    if (!listed.some(({ kind }) => kind === 'gradle-client' || kind === 'gradle-worker')) await this.#trim();
  }

  /** Of several idle daemons of one version, the one used last is enough. Each has one look's time to be of use. */
  async #trim(): Promise<void> {
    const idle = [...this.#seen.values()].filter(
      (seen) => seen.jvm.kind === 'gradle-daemon' && this.#isOwn(seen) && seen.busy === false,
    );
    const of = (version: string) => idle.filter(({ jvm }) => (jvm.detail ?? '') === version);
    const versions = new Set(idle.map(({ jvm }) => jvm.detail ?? ''));
    const duplicated = [...versions].filter((version) => of(version).length > 1);
    const spare = duplicated
      .filter((version) => this.#duplicated.has(version))
      .flatMap((version) =>
        of(version)
          .sort((a, b) => b.activeAt - a.activeAt)
          .slice(1),
      );
    this.#duplicated = new Set(duplicated);
    const pids = spare.map(({ jvm }) => jvm.pid);
    if (pids.length > 0) await this.native().stopBuildJvms(pids, TRIM_GRACE_MS);
  }
}

/** A process id may be given to another program. */
function isSame(one: Seen, other: Seen): boolean {
  return one.jvm.kind === other.jvm.kind && Math.abs(one.startedAt - other.startedAt) <= SAME_START_MS;
}
