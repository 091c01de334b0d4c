import { isDeepStrictEqual } from 'node:util';
import { sessionWorktree } from '../../shared/consoles.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { AppLogStart } from '../../shared/runs.ts';
import { applicationIdOf, buildAndroid, loggedApp, runAndroid } from './android-run.ts';
import { AppLogFollower, type FollowOptions, type LoggedApp } from './app-log-follower.ts';
import { buildApple, runApple } from './apple-run.ts';
import { type Planned, Run, type RunEnvironment, RunFailure, type RunRequest } from './run.ts';

const PIPELINES = {
  android: { run: runAndroid, build: buildAndroid },
  apple: { run: runApple, build: buildApple },
};

const refuse = (reason: string): AppLogStart => ({ ok: false, reason });
const FOLLOWS_RUN = refuse('A run is following the log.');

interface Attached {
  app: LoggedApp;
  session: string;
  follower: AppLogFollower;
}

/**
 * Builds, installs and starts the app, one run at a time whoever asked for it, and follows its log; without a run it
 * follows the log of an app that runs anyway.
 */
export class RunService {
  #run: Run | null = null;
  /** The process that a stopped run left: its log is wanted again from the app's next start on. */
  #silenced: { app: LoggedApp; pid: string | null } | null = null;
  #steps = 0;
  /** Settles when the newest run has ended. */
  #runEnd: Promise<void> = Promise.resolve();
  #attached: Attached | null = null;
  /** Counts the wishes about the followed log: only the newest is carried out. */
  #wishes = 0;
  /** The newest follower's end: two readers of one console never run at once. */
  #lastLog: Promise<void> = Promise.resolve();
  #lastFollowed: { app: LoggedApp; follower: AppLogFollower } | null = null;

  constructor(private environment: RunEnvironment) {}

  get isRunning(): boolean {
    return this.#run !== null;
  }

  /** The app whose log is followed now, and in which console. */
  get followedApp(): { app: string; session: string } | null {
    if (this.#run)
      return this.#run.followedApp ? { app: this.#run.followedApp, session: this.#run.plan.session } : null;
    if (!this.#attached || this.#attached.follower.isStopped) return null;
    return { app: this.#attached.app.applicationId, session: this.#attached.session };
  }

  /**
   * Answers once it has begun, which is at once unless another is just being stopped: how it goes is told in the
   * console, and its end as that console's.
   */
  async start(plan: RunRequest): Promise<Outcome> {
    const { stream } = this.environment;
    const before = this.#run?.plan.session ?? plan.session;
    if (!(await stream.afterStop(plan.session, before))) return { ok: false, error: 'The run was stopped.' };
    if (this.#run) return { ok: false, error: refusal(this.#run.plan, plan) };
    this.detach();
    const run = new Run(plan, this.environment, {
      stepNumber: () => (this.#steps += 1),
      follow: (app, session, options) => this.#follow(app, session, options),
    });
    this.#run = run;
    // What others say there may be what one is looking for.
    if (stream.shownIn(plan.session).length === 0) this.environment.clear(plan.session);
    else stream.log(plan.session, '\n');
    stream.begin(plan.session);
    const device = plan.target && { device: plan.target.name };
    run.report({ phase: 'starting', mode: plan.mode, folder: plan.folder, ...device });
    run.native.runBegin();
    this.#runEnd = execute(run).then(
      () => this.#finish(run, 0),
      (error: Error) => {
        run.log(`\n${error.message}\n`);
        this.#finish(run, 1, error.message);
      },
    );
    return { ok: true };
  }

  /** With a session, only that console's run: a Stop in one worktree never ends the run of another. */
  cancel(session = this.#run?.plan.session): void {
    if (session === undefined) return;
    this.environment.stream.cancel(session);
    if (session === this.#run?.plan.session) this.#run.cancel();
  }

  /**
   * Follows the chosen app without running it. `afterRun`: a run or build has just ended. What it kept from being heard
   * is shown then, and what a stopped run left goes on in silence until its next start.
   */
  async attach(planning: Promise<Planned>, afterRun = false): Promise<AppLogStart> {
    const wish = (this.#wishes += 1);
    const planned = await planning;
    if ('error' in planned) return refuse(planned.error);
    if (this.#run) return FOLLOWS_RUN;
    const { plan } = planned;
    const { variant, installation, project, session } = plan;
    const { adb } = installation.tools;
    const target = plan.target && (await this.environment.lookAgain(plan.target));
    const serial = target?.metadata?.serial;
    if (target?.providerId !== 'android' || target.state !== 'online' || !serial || !adb) {
      return refuse('No Android device is running.');
    }
    if (!variant?.runnable) return refuse('No app to follow.');
    const native = this.environment.native();
    const applicationId = await applicationIdOf(native, plan, variant, { adb, serial });
    const app = applicationId && loggedApp(target, { adb, serial }, applicationId, project.rootPath);
    if (this.#run) return FOLLOWS_RUN;
    if (wish !== this.#wishes) return refuse('The log is no longer wanted.');
    if (!app) return refuse('The app’s id is not known yet. Run it once.');

    const before = this.#attached;
    const goesOn = before && !before.follower.isStopped && before.session === session;
    if (!goesOn || !isDeepStrictEqual(before.app, app)) {
      this.detach();
      const last = afterRun && isDeepStrictEqual(this.#lastFollowed?.app, app) ? this.#lastFollowed : null;
      // Once its next start was heard, the app is followed like any other.
      if (last?.follower.process !== this.#silenced?.pid) this.#silenced = null;
      const passOver = last ? this.#silenced?.pid : undefined;
      this.#attached = { app, session, follower: this.#follow(app, session, { after: last?.follower, passOver }) };
    }
    return { ok: true, app: app.applicationId };
  }

  /** Ends what `attach` began, also before it has begun; the log of a run goes on. */
  detach(): void {
    this.#wishes += 1;
    this.#attached?.follower.stop();
    this.#attached = null;
  }

  /** Lets go of the run and of every log. */
  async stop(): Promise<void> {
    this.cancel();
    this.detach();
    await Promise.all([this.#runEnd, this.#lastLog]);
  }

  #follow(app: LoggedApp, session: string, options: FollowOptions): AppLogFollower {
    const { stream, native } = this.environment;
    const host = {
      stream: async (step: string, command: string, args: string[], cwd: string) =>
        stream.run(step, command, args, { cwd, console: session, matchers: [], collect: true }),
      cancel: (step: string) => stream.cancel(step),
      say: (text: string) => stream.log(session, text),
      find: async ({ avdName, serial }: LoggedApp) =>
        avdName === undefined ? serial : native().androidEmulatorSerial(avdName),
      stateOf: ({ adb, serial, applicationId }: LoggedApp) => native().androidAppState(adb, serial, applicationId),
      startsOf: ({ adb, serial, applicationId }: LoggedApp) => native().androidAppStarts(adb, serial, applicationId),
    };
    const follower = new AppLogFollower(app, host, session, options, this.#lastLog);
    this.#lastLog = follower.done.catch(() => {});
    this.#lastFollowed = { app, follower };
    return follower;
  }

  #finish(run: Run, code: number, error?: string): void {
    const { cancelled } = run;
    this.#run = null;
    if (cancelled && run.appLog) this.#silenced = { app: run.appLog.app, pid: run.appLog.follower.process };
    if (cancelled) run.report({ phase: 'stopped' });
    else run.report(code === 0 ? { phase: 'succeeded' } : { phase: 'failed', error });
    this.environment.stream.end(run.plan.session, { code, cancelled });
  }
}

async function execute(run: Run): Promise<void> {
  const { project, variant, target, mode } = run.plan;
  const building = mode === 'build';
  const what = variant ? ` · ${variant.name}` : '';
  const where = target ? ` ${building ? 'for' : 'on'} ${target.name}` : '';
  run.log(`${building ? 'Build' : 'Run'} ${project.name}${what}${where}\n`);
  if (!building) void run.target;
  const provider = target?.providerId ?? variant?.providerId;
  if (!provider) throw new RunFailure('Nothing in this workspace is built this way.');
  const pipeline = PIPELINES[provider];
  if (!pipeline) throw new RunFailure(`Tarvik cannot ${mode} a ${provider} project yet.`);
  await pipeline[mode](run);
}

/** Says where the run that is in the way can be found, unless that is here. */
function refusal(running: RunRequest, asked: RunRequest): string {
  const worktree = sessionWorktree(running.session);
  const isHere = running.session === asked.session;
  const otherProject = running.home.path === asked.home.path ? null : `${running.home.name} project`;
  const place = isHere ? null : worktree === null ? (otherProject ?? 'main checkout') : `${worktree} worktree`;
  return place ? `A run is already in progress in the ${place}. Stop it there first.` : 'A run is already in progress.';
}
