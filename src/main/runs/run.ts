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
  /** The one of the checkout in the window. */
  shownConsole(): string;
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
  /** The device has this checkout's app from now on. */
  installed(app: LoggedApp): Promise<void>;
  follow(app: LoggedApp, options: FollowOptions): AppLogFollower;
}

/** A run or build under way: how its steps speak, start programs and learn that they are no longer wanted. */
export class Run {
  #step: string | null = null;
  #follower: AppLogFollower | null = null;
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

  installed(app: LoggedApp): Promise<void> {
    return this.helpers.installed(app);
  }

  /** Follows the app until the run is stopped. */
  async followLog(app: LoggedApp, pid: string | null): Promise<void> {
    this.checkCancelled();
    const onRuns = (runs: boolean) => this.report({ phase: 'running', ended: !runs });
    this.#follower = this.helpers.follow(app, { launched: { pid }, onRuns });
    await this.#follower.done;
  }

  /** @param silencing also the app, which goes on without the run */
  cancel(silencing: boolean): void {
    this.#cancelled = true;
    this.native.runCancel();
    if (this.#step !== null) this.environment.stream.cancel(this.#step);
    this.#follower?.stop();
    if (silencing) this.#follower?.silence();
  }
}
