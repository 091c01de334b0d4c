import type { NativeCore } from '../../core/core.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { RunTarget } from '../../shared/workspace.ts';
import type { RunProgress } from '../tasks/run-monitor.ts';
import type { LaunchOptions, TaskOutcome, TaskStream } from '../tasks/task-stream.ts';
import type { RunPlan } from '../workspace/workspace-service.ts';
import type { AppLogFollower, FollowOptions, LoggedApp } from './app-log-follower.ts';

/** Ends a run; the message is one sentence for the developer. */
export class RunFailure extends Error {}

export interface RunRequest extends RunPlan {
  /** The checkout that asks, and its console. */
  folder: string;
  session: string;
  /** The project that this checkout belongs to. */
  home: { name: string; path: string };
}

export type Planned = { plan: RunRequest } | { error: string };

export interface RunEnvironment {
  native: () => NativeCore;
  stream: TaskStream;
  /** Empties a console, for what the run will say there. */
  clear(console: string): void;
  /** The device as it is now, no longer as the last listing had it. */
  lookAgain(target: RunTarget): Promise<RunTarget>;
  bootTarget(target: RunTarget): Promise<Outcome>;
  /** Whether the window shows this simulator itself. */
  claimSimulator(udid: string, booting: boolean): boolean;
  progress(progress: RunProgress): void;
  /** The variants that Gradle wants told apart, when that is why it refused a build. */
  readGradleAnswer(projectRoot: string, output: string): string[];
  xcodebuild: string;
}

interface Helpers {
  stepNumber(): number;
  follow(app: LoggedApp, session: string, options: FollowOptions): AppLogFollower;
}

/** A run or build under way: how its steps speak, start programs and learn that they are no longer wanted. */
export class Run {
  #step: string | null = null;
  #appLog: { app: LoggedApp; follower: AppLogFollower } | null = null;
  #cancelled = false;

  constructor(
    readonly plan: RunRequest,
    readonly environment: RunEnvironment,
    private helpers: Helpers,
  ) {}

  get native(): NativeCore {
    return this.environment.native();
  }

  get cancelled(): boolean {
    return this.#cancelled;
  }

  /** The app whose log this run follows now. */
  get followedApp(): string | null {
    return this.#appLog && !this.#appLog.follower.isStopped ? this.#appLog.app.applicationId : null;
  }

  /** The log that it shows or has shown: the app goes on without the run. */
  get appLog(): { app: LoggedApp; follower: AppLogFollower } | null {
    return this.#appLog;
  }

  log(text: string): void {
    this.environment.stream.log(this.plan.session, text);
  }

  step(message: string): void {
    this.log(`\n▸ ${message}\n`);
  }

  report(progress: Omit<RunProgress, 'session'>): void {
    try {
      this.environment.progress({ ...progress, session: this.plan.session });
    } catch {
      // Whoever listens has no say in the run.
    }
  }

  checkCancelled(): void {
    if (this.#cancelled) throw new RunFailure('Stopped.');
  }

  get target(): RunTarget {
    if (!this.plan.target) throw new RunFailure('Choose a device to run on first.');
    return this.plan.target;
  }

  /** Runs one program of this run to its end. */
  async streamProcess(command: string, args: string[], options: LaunchOptions): Promise<TaskOutcome> {
    this.checkCancelled();
    const { stream } = this.environment;
    const { session } = this.plan;
    this.log(`${[command, ...args].join(' ')}\n`);
    this.#step = `${session}#${this.helpers.stepNumber()}`;
    try {
      return await stream.run(this.#step, command, args, { ...options, console: session });
    } catch (error) {
      throw new RunFailure((error as Error).message || 'Could not start the build.');
    } finally {
      this.#step = null;
    }
  }

  /** Follows the app until the run is stopped. */
  async followLog(app: LoggedApp, pid: string | null): Promise<void> {
    this.checkCancelled();
    const onRuns = (runs: boolean) => this.report({ phase: 'running', ended: !runs });
    const follower = this.helpers.follow(app, this.plan.session, { launched: { pid }, onRuns });
    this.#appLog = { app, follower };
    await follower.done;
  }

  cancel(): void {
    this.#cancelled = true;
    this.native.runCancel();
    if (this.#step !== null) this.environment.stream.cancel(this.#step);
    this.#appLog?.follower.stop();
  }
}
