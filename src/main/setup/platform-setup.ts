/** Checks whether this machine can build and run a project, and mends what the developer agrees to. */
import type { NativeCore } from '../../core/core.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { type ToolResult, toolText } from '../../shared/mcp/protocol.ts';
import type { FlutterSetupReport } from '../../shared/setup.ts';
import type { Confirm } from '../agent-tools/ask-developer.ts';
import type { Devices } from '../devices/devices.ts';
import { applicable, planFixes, planIsEmpty, type SetupPlan, type SetupReports } from './setup-plan.ts';
import {
  createAndroidEmulator,
  createSimulator,
  downloadSimulatorRuntime,
  installAndroidPackages,
  type SetupTools,
  writeSdkDir,
} from './setup-steps.ts';
import { planText, profileName, setupText } from './setup-text.ts';

interface SetupHost {
  native: () => Pick<
    NativeCore,
    'androidSetup' | 'appleSetup' | 'flutterSetup' | 'forgetToolchains' | 'gitWorktreeTaskPrefix'
  >;
  devices: Pick<Devices, 'getDevices'>;
  tools: SetupTools;
  confirm: Confirm;
  /** Devices are listed for the folder in the window alone. */
  isOpen: (root: string) => boolean;
  /** Brings up the console in which the steps are told. */
  showConsole: () => void;
}

const WAITING =
  "Downloads show in Tarvik's Run console. Call fix_setup again to keep waiting: it does not start a second one.";

export class PlatformSetup {
  #running: { root: string; fix: Promise<ToolResult> } | null = null;

  constructor(private host: SetupHost) {}

  async check(root: string): Promise<ToolResult> {
    return toolText(setupText(await this.#read(root)));
  }

  async #read(root: string, flutter?: FlutterSetupReport): Promise<SetupReports> {
    const { native, devices, tools } = this.host;
    const core = native();
    const [android, apple, flutterNow, listed, androidTool] = await Promise.all([
      core.androidSetup(root),
      core.appleSetup(root),
      flutter ?? core.flutterSetup(root),
      devices.getDevices(),
      tools.cli.available(),
    ]);
    return { android, apple, flutter: flutterNow, devices: listed, androidTool };
  }

  /**
   * Starts a fix, or waits for the one under way; it goes on when the wait is over. One for another folder ends first, for
   * both may install into one SDK.
   */
  async fix(root: string, waitMs: number): Promise<ToolResult> {
    const until = performance.now() + waitMs;
    let joined = this.#running !== null;
    while (this.#running && this.#running.root !== root) {
      if (!(await ended(this.#running.fix, until - performance.now()))) {
        return toolText(`Setting up ${this.#running.root} first. Call fix_setup again to go on.`);
      }
      joined = false;
    }
    this.#running ??= { root, fix: this.#fixNow(root).finally(() => (this.#running = null)) };
    const { fix } = this.#running;
    if (await ended(fix, until - performance.now())) return fix;
    return toolText(`${joined ? 'Still setting up.' : 'Started, and still setting up.'} ${WAITING}`);
  }

  async #fixNow(root: string): Promise<ToolResult> {
    const reports = await this.#read(root);
    if (!Object.values(applicable(reports)).some(Boolean)) return toolText(setupText(reports), true);
    const plan = planFixes(reports);
    if (planIsEmpty(plan)) return toolText(`Nothing for fix_setup to do.\n\n${setupText(reports)}`);
    const question = { message: 'An agent wants to set up this project', yes: 'Set Up', no: 'Cancel' };
    if (!(await this.host.confirm({ ...question, detail: planText(plan) }))) {
      const no = 'The developer said no to these changes, so nothing was changed.';
      return toolText(`${no} Do not call fix_setup again unless they ask.`, true);
    }
    if (this.host.isOpen(root)) this.host.showConsole();
    const done = [...(await this.#fixAndroid(root, plan)), ...(await this.#fixApple(root, plan))];
    const errors = done.flatMap((step) => ('error' in step ? [`Failed: ${step.error}`] : []));
    const said = [...done.flatMap((step) => ('text' in step ? [step.text] : [])), ...errors].join('\n');
    this.host.native().forgetToolchains();
    const now = await this.#read(root, reports.flutter);
    // The window has moved on: what was there is there still, and what was made.
    if (!this.host.isOpen(root)) {
      const made = done.some((step) => 'text' in step && step.text.startsWith('Made an emulator'));
      now.devices = [...reports.devices, ...(made ? [{ providerId: 'android' as const, physical: false }] : [])];
    }
    const after = setupText(now);
    return toolText(
      `${said}

Now:
${after}`,
      errors.length > 0,
    );
  }

  #fixAndroid(root: string, { packages, installTo, sdkDir, emulator }: SetupPlan): Promise<Done[]> {
    const { tools, native } = this.host;
    const prefix = native().gitWorktreeTaskPrefix(root);
    return inOrder([
      packages.length > 0 && {
        text: `Installed ${packages.join(', ')} into ${installTo}.`,
        run: () => installAndroidPackages(tools, prefix, installTo, packages),
      },
      sdkDir && {
        text: `Set sdk.dir in local.properties to ${sdkDir.sdk}.`,
        run: () => writeSdkDir(sdkDir.gradleRoot, sdkDir.sdk),
      },
      emulator && {
        text: `Made an emulator (${profileName(emulator)}).`,
        run: () => createAndroidEmulator(tools, prefix, emulator),
      },
    ]);
  }

  async #fixApple(root: string, { runtimes, simulator }: SetupPlan): Promise<Done[]> {
    const { tools, native } = this.host;
    const prefix = native().gitWorktreeTaskPrefix(root);
    const downloads = await inOrder(
      runtimes.map((platform) => ({
        text: `Downloaded the ${platform} Simulator runtime.`,
        run: () => downloadSimulatorRuntime(tools, prefix, platform),
      })),
    );
    if (!simulator || downloads.some((step) => 'error' in step)) return downloads;
    // Only now does anybody know which simulators the new runtime has.
    const { issues } = await native().appleSetup(root);
    const wanted = issues.find(({ code }) => code === 'no_simulator')?.simulator;
    if (!wanted) return downloads;
    const text = `Made a simulator (${wanted.name}).`;
    return [...downloads, ...(await inOrder([{ text, run: () => createSimulator(tools, prefix, wanted) }]))];
  }
}

type Done = { text: string } | { error: string };
type Planned = { text: string; run: () => Promise<Outcome> };

/** The first step that fails ends them: the next ones need it. */
async function inOrder(steps: (Planned | false | null | '')[]): Promise<Done[]> {
  const done: Done[] = [];
  for (const step of steps) {
    if (!step) continue;
    const outcome = await step.run().catch((error: Error): Outcome => ({ ok: false, error: error.message }));
    if (!outcome.ok) return [...done, { error: outcome.error }];
    done.push({ text: step.text });
  }
  return done;
}

async function ended(work: Promise<unknown>, ms: number): Promise<boolean> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<false>((resolve) => (timer = setTimeout(() => resolve(false), Math.max(0, ms))));
  const done = work.then(
    () => true,
    () => true,
  );
  return Promise.race([done, late]).finally(() => clearTimeout(timer));
}
