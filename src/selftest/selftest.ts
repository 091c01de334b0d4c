import { writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { PageDriver } from '../desktop/driver.ts';
import type { LaunchSpec } from '../shared/agent-sessions.ts';
import type { BranchPull } from '../shared/github.ts';
import { messageOf } from '../shared/outcome.ts';
import { Focus } from './focus.ts';
import { type Hand, scriptOf } from './hand.ts';

const LOAD_LIMIT_MS = 30_000;
const PACE = {
  /** The page mounts, restores its state and subscribes to the main process. */
  settling: 1_500,
  /** A busy page answers late; one that has not done so for this long stands still. */
  patience: 45_000,
};

/** What a stage saw: plain values only, for it comes from the page and goes into the report. */
type Seen = Record<string, unknown>;

/** Lets each field be read of a script that answers now these and now those: one that gave up early saw little. */
type AnyOf<S> = S & { [Field in S extends S ? keyof S : never]?: S extends Record<Field, infer Value> ? Value : never };

export interface Stage {
  /**
   * When it runs: "folder" needs the prepared folder, "git" that the environment allows changes to its repository,
   * "clean" that nothing went wrong so far.
   */
  needs: readonly ('folder' | 'git' | 'clean')[];
  /** Drives the page, tells the problems it finds, and answers what goes into the report. */
  run(test: SelfTest): Promise<Seen>;
}

/** What a stage may ask of services, or tell them, that no hand on the window could. */
export interface Lent {
  /** The pull requests that the page is given by branch; null: those there are. */
  setPulls(pulls: Record<string, BranchPull> | null): void;
  /** What was asked last before worktrees were removed. */
  removalQuestion(): { message: string; detail: string; confirm: string } | null;
  /** Calls one of the program's tools as an agent that works nowhere, and answers its words. */
  callTool(tool: string, args: Record<string, unknown>): Promise<string>;
  /** How an agent starts the relay to the program's tools. */
  agentLaunch: LaunchSpec;
}

/** What the program lends its self-test. */
export interface SelfTestHost {
  page: PageDriver;
  lent: Lent;
  /** The folder in which the program keeps its state. */
  profile: string;
  env: NodeJS.ProcessEnv;
  /** Stops what must not be in flight when the program ends, and puts back what it changed outside itself. */
  settle(): Promise<void>;
}

/** Answered for a stage out of focus: it has no fields, and each that is read anyway is an empty list. */
const SKIPPED = new Proxy({}, { get: () => [] });

/** A stage's function failed in the page. */
class ScriptError extends Error {}

export class SelfTest {
  readonly problems = new Problems();
  readonly focus: Focus;
  readonly folder: string | null;
  /** Where pictures go, when whoever started the run wants any. */
  readonly shots: string | null;
  /** Whether a stage may start emulators and simulators of this machine. */
  readonly startDevices: boolean;
  /** Announced last. */
  #stage = 'render';

  /** The window's page, to press keys and the mouse where only a real press counts. */
  get page(): PageDriver {
    return this.host.page;
  }

  get lent(): Lent {
    return this.host.lent;
  }

  get profile(): string {
    return this.host.profile;
  }

  /** What menus call this machine. */
  readonly computer = process.platform === 'darwin' ? 'Mac' : 'Computer';

  constructor(
    private host: SelfTestHost,
    private stages: readonly Stage[],
    private pace = PACE,
  ) {
    this.focus = new Focus(host.env.TARVIK_SMOKE_FOCUS);
    this.folder = host.env.TARVIK_SMOKE_FOLDER || null;
    this.shots = host.env.TARVIK_SMOKE_SHOTS ? resolve(host.env.TARVIK_SMOKE_SHOTS) : null;
    this.startDevices = host.env.TARVIK_SMOKE_DEVICES === '1';
  }

  /**
   * Announces a stage and runs its function in the page, which sees its arguments and nothing else of the program.
   * A function that fails ends the run.
   */
  evaluate = async <A extends unknown[], S extends Seen>(
    stage: string,
    script: (hand: Hand, ...args: A) => Promise<S>,
    ...args: A
  ): Promise<AnyOf<S>> => {
    this.#stage = stage;
    this.problems.skipping = !this.focus.covers(stage);
    console.log(`SMOKE: ${stage}${this.problems.skipping ? '  (skipped, not in focus)' : ''}`);
    if (this.problems.skipping) return SKIPPED as AnyOf<S>;
    try {
      return await this.host.page.run<AnyOf<S>>(scriptOf(script, ...args));
    } catch (error) {
      throw new ScriptError(`script error in ${stage}: ${messageOf(error)}`);
    }
  };

  /** Saves what the window shows, when pictures are wanted. */
  async shot(name: string): Promise<void> {
    if (!this.shots || this.problems.skipping) return;
    await sleep(250);
    await writeFile(join(this.shots, `${name}.png`), await this.host.page.picture());
    console.log(`SMOKE: screenshot ${name}.png`);
  }

  /** Runs every stage and prints the verdict. Answers the exit code; never rejects. */
  async run(): Promise<number> {
    const lost = this.host.page.gone.then((reason) => Promise.reject(new Error(`renderer gone (${reason})`)));
    try {
      await Promise.race([this.#load(), lost]);
      const report = await Promise.race([this.#runStages(), this.#standstill(), lost]);
      await this.host.settle();
      return this.#tell(report);
    } catch (error) {
      console.error(`SMOKE FAIL: ${messageOf(error)}`);
      await this.host.settle().catch(() => {});
      return 1;
    }
  }

  async #load(): Promise<void> {
    const loaded = this.page.loaded.then(() => true);
    if (!(await Promise.race([loaded, sleep(LOAD_LIMIT_MS, false, { ref: false })])))
      throw new Error('renderer did not load within 30s');
    await sleep(this.pace.settling);
  }

  /** Rejects once the page has stopped answering: no stage would come to its end. */
  async #standstill(): Promise<never> {
    const { patience } = this.pace;
    for (;;) {
      await sleep(patience / 10, undefined, { ref: false });
      const answered = this.page.run('0').then(
        () => true,
        () => true,
      );
      if (!(await Promise.race([answered, sleep(patience, false, { ref: false })])))
        throw new Error(`the page has stood still for ${patience / 1_000} s in ${this.#stage}`);
    }
  }

  async #runStages(): Promise<Seen> {
    const { env } = this.host;
    const report: Seen = {};
    for (const stage of this.stages) {
      const met = {
        folder: this.folder !== null,
        git: env.TARVIK_SMOKE_GIT === '1',
        clean: this.problems.length === 0,
      };
      if (stage.needs.every((need) => met[need])) Object.assign(report, await this.#runStage(stage));
    }
    return report;
  }

  /** Later stages stand on what the page has done by now, so a fault there ends the run; one of ours does not. */
  async #runStage(stage: Stage): Promise<Seen> {
    try {
      return await stage.run(this);
    } catch (error) {
      if (error instanceof ScriptError) throw error;
      this.fail(this.#stage, error);
      return {};
    }
  }

  /** A stage did not come to its end. */
  fail(stage: string, error: unknown): void {
    this.problems.push(`${stage}: the stage itself failed: ${messageOf(error)}`);
  }

  #tell(report: Seen): number {
    const { areas } = this.focus;
    if (areas.length) console.log(`SMOKE: focused on ${areas.join(', ')}; other stages were skipped`);
    const text = JSON.stringify(report, null, 2);
    if (this.problems.length === 0) {
      console.log(`SMOKE PASS\n${text}`);
      return 0;
    }
    console.error(['SMOKE FAIL:', ...this.problems.list.map((problem) => `  - ${problem}`), text].join('\n'));
    return 1;
  }
}

/** What went wrong so far, one sentence each. Nothing counts that a stage out of focus says. */
class Problems {
  readonly list: string[] = [];
  skipping = false;

  get length(): number {
    return this.list.length;
  }

  push(problem: string): void {
    if (!this.skipping) this.list.push(problem);
  }

  /** Records the sentence unless the condition holds. */
  unless(condition: unknown, problem: string): void {
    if (!condition) this.push(problem);
  }

  /** Prints a measurement, or why a stage did nothing. */
  note(text: string): void {
    if (!this.skipping) console.log(`SMOKE: ${text}`);
  }

  /** Prints why something could not be tested here. */
  skip(why: string): void {
    if (!this.skipping) console.log(`SMOKE SKIP: ${why}`);
  }
}
