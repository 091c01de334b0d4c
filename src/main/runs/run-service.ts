import { isDeepStrictEqual } from 'node:util';
import { worktreeAround } from '../../core/git/checkout-folder.ts';
import type { AndroidAppStart } from '../../core/runs/contract.ts';
import { sessionWorktree } from '../../shared/consoles.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { AppLogStart } from '../../shared/runs.ts';
import { isGone, type WorktreeMark } from '../folder/worktree-mark.ts';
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

/** The app whose log was followed last in a console: whoever comes back to it goes on where that was left. */
interface Followed {
  app: LoggedApp;
  follower: AppLogFollower;
  /** A run or a build has spoken there since. */
  afresh?: boolean;
  /** Somebody did not want to see it any more: it begins from then on when they do. */
  dropped?: boolean;
}

const isSameApp = (one: LoggedApp, other: LoggedApp) =>
  one.applicationId === other.applicationId && placeOf(one) === placeOf(other);
/** An emulator is known by its name: its serial goes to the next one that starts. */
const placeOf = ({ avdName, serial }: LoggedApp) => avdName ?? serial;

/**
 * Builds, installs and starts the app, one run at a time whoever asked for it, and follows its log; without a run it
 * follows the log of an app that runs anyway.
 */
export class RunService {
  #run: Run | null = null;
  /** Where that one was begun. */
  #worktree: WorktreeMark | null = null;
  #steps = 0;
  /** Settles when the newest run has ended. */
  #runEnd: Promise<void> = Promise.resolve();
  /** The console in which a log is followed without a run. */
  #attached: string | null = null;
  /** Counts the wishes about the followed log: only the newest is carried out. */
  #wishes = 0;
  /** By console. */
  #logs = new Map<string, Followed>();
  /** By device and app: whose run has put it there last, and the newest start of the one before. */
  #owners = new Map<string, { run: RunRequest; since: AndroidAppStart | undefined }>();

  constructor(private environment: RunEnvironment) {}

  get isRunning(): boolean {
    return this.#run !== null;
  }

  /** The app whose log is followed now in this console. */
  followedApp(session: string): string | null {
    const log = this.#logs.get(session);
    return log && !log.follower.isStopped ? log.app.applicationId : null;
  }

  /**
   * Answers once it has begun, which is at once unless another is just being stopped: how it goes is told in the
   * console, and its end as that console's.
   */
  async start(plan: RunRequest): Promise<Outcome> {
    const { stream } = this.environment;
    // Else a Stop that follows at once would come before there is anything to stop.
    if (this.#worktree) await this.endGone();
    const before = this.#run?.plan.session ?? plan.session;
    if (!(await stream.afterStop(plan.session, before))) return { ok: false, error: 'The run was stopped.' };
    if (this.#run) return { ok: false, error: refusal(this.#run.plan, plan) };
    this.detach();
    const log = this.#logs.get(plan.session);
    if (log) log.afresh = true;
    const run = new Run(plan, this.environment, {
      stepNumber: () => (this.#steps += 1),
      installed: (app) => this.#noteOwner(app, plan),
      follow: (app, options) => this.#follow(app, plan.session, options),
    });
    this.#run = run;
    this.#worktree = worktreeAround(plan.folder);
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

  /** Stops a run whose worktree others have removed: nobody can go there and do it. Answers whether there was one. */
  async endGone(): Promise<boolean> {
    const run = this.#run;
    if (!this.#worktree || !(await isGone(this.#worktree)) || run !== this.#run) return false;
    this.cancel();
    return true;
  }

  /** With a session, only that console's run: a Stop in one worktree never ends the run of another. */
  cancel(session = this.#run?.plan.session): void {
    if (session === undefined) return;
    this.environment.stream.cancel(session);
    if (session !== this.#run?.plan.session) return;
    // Whoever stops it from elsewhere makes room for another run, and has not had enough of this app.
    this.#run.cancel(session === this.environment.shownConsole());
  }

  /**
   * Follows the chosen app without running it. What it said while nobody listened, during a build or with another
   * checkout on screen, is shown then; what a stopped run left goes on in silence until its next start.
   */
  async attach(planning: Promise<Planned>): Promise<AppLogStart> {
    const wish = (this.#wishes += 1);
    const planned = await planning;
    if ('error' in planned) return refuse(planned.error);
    const { plan } = planned;
    const { variant, installation, project, session } = plan;
    const isRunning = () => this.#run?.plan.session === session;
    if (isRunning()) return FOLLOWS_RUN;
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
    if (isRunning()) return FOLLOWS_RUN;
    if (wish !== this.#wishes) return refuse('The log is no longer wanted.');
    if (!app) return refuse('The app’s id is not known yet. Run it once.');

    const last = this.#logs.get(session);
    if (!last || last.follower.isStopped || !isDeepStrictEqual(last.app, app)) {
      this.detach();
      const before = last && isSameApp(last.app, app) ? last.follower : undefined;
      const goesOn = last?.dropped ? { dropped: before } : { after: before };
      const owner = this.#owners.get(ownedAs(app));
      const place = owner && checkoutOf(owner.run, plan);
      const others = place && { words: `This is the app of the ${place}, which ran it last.`, since: owner.since };
      this.#follow(app, session, { ...goesOn, afresh: last?.afresh, ...(others && { others }) });
      this.#attached = session;
    }
    return { ok: true, app: app.applicationId };
  }

  /**
   * Ends what `attach` began, also before it has begun; the log of a run goes on.
   * @param dropped not because one looks at something else: what comes until it is wanted again is not
   */
  detach(dropped = false): void {
    this.#wishes += 1;
    const log = this.#attached === null ? undefined : this.#logs.get(this.#attached);
    log?.follower.stop();
    if (log && dropped) log.dropped = true;
    this.#attached = null;
  }

  /** Lets go of the run and of every log. */
  async stop(): Promise<void> {
    this.cancel();
    this.detach();
    await Promise.all([this.#runEnd, ...[...this.#logs.values()].map(({ follower }) => follower.done)]);
  }

  /** The same id may be built in several checkouts, and a device has but one of them. */
  async #noteOwner(app: LoggedApp, run: RunRequest): Promise<void> {
    const { adb, serial, applicationId } = app;
    const starts = await this.environment.native().androidAppStarts(adb, serial, applicationId);
    this.#owners.set(ownedAs(app), { run, since: starts.at(-1) });
  }

  #follow(app: LoggedApp, session: string, options: FollowOptions): AppLogFollower {
    const { stream, native } = this.environment;
    const host = {
      stream: async (step: string, command: string, args: string[], cwd: string, pick?: (output: string) => string) =>
        stream.run(step, command, args, { cwd, console: session, matchers: [], pick }),
      cancel: (step: string) => stream.cancel(step),
      say: (text: string) => stream.log(session, text),
      find: async ({ avdName, serial }: LoggedApp) =>
        avdName === undefined ? serial : native().androidEmulatorSerial(avdName),
      stateOf: ({ adb, serial, applicationId }: LoggedApp) => native().androidAppState(adb, serial, applicationId),
      startsOf: ({ adb, serial, applicationId }: LoggedApp) => native().androidAppStarts(adb, serial, applicationId),
    };
    // Two readers of one console never run at once.
    const before = this.#logs.get(session)?.follower.done.catch(() => {});
    const follower = new AppLogFollower(app, host, session, options, before);
    this.#logs.set(session, { app, follower });
    return follower;
  }

  #finish(run: Run, code: number, error?: string): void {
    const { cancelled } = run;
    this.#run = this.#worktree = null;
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

const ownedAs = (app: LoggedApp) => `${placeOf(app)} ${app.applicationId}`;

/** What to call the checkout of a run for whoever is in another one; null where it is the same. */
function checkoutOf(run: RunRequest, asked: RunRequest): string | null {
  if (run.session === asked.session) return null;
  const worktree = sessionWorktree(run.session);
  if (worktree !== null) return `${worktree} worktree`;
  return run.home.path === asked.home.path ? 'main checkout' : `${run.home.name} project`;
}

/** Says where the run that is in the way can be found, unless that is here. */
function refusal(running: RunRequest, asked: RunRequest): string {
  const place = checkoutOf(running, asked);
  return place ? `A run is already in progress in the ${place}. Stop it there first.` : 'A run is already in progress.';
}
