/** Carries out what agents ask of Tarvik, and answers in sentences written for them. */
import {
  MAX_LOG_LINES,
  DEFAULT_LOG_LINES,
  MAX_SCREENSHOT_SIDE,
  MAX_WAIT_SECONDS,
  RUN_WAIT_SECONDS,
} from '../../shared/mcp/limits.ts';
import { numberArg, stringArg, type ToolResult, toolText } from '../../shared/mcp/protocol.ts';
import type { DeviceInfo, VariantInfo } from '../../shared/devices.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { inside } from '../../shared/paths.ts';
import type { ConsoleLogs } from '../tasks/console-logs.ts';
import { isEnded, type RunMonitor, type RunPhase } from '../tasks/run-monitor.ts';
import { chooseDevice, chooseVariant, defaultVariant, deviceListing, variantListing } from './choices.ts';
import { pngSize, type ViewDump } from '../devices/device-inspector.ts';
import type { McpCaller } from './mcp-bridge.ts';
import { dumpPackage, layoutTree, uiautomatorTree } from './view-tree.ts';
import { WorktreeTools, type WorktreeToolsHost } from './worktree-tools.ts';

export interface McpToolsHost extends WorktreeToolsHost {
  /** The open folder, with links resolved. */
  rootPath(): Promise<string | null>;
  devices(): Promise<DeviceInfo[]>;
  selectedDeviceId(): string | null;
  variants(): Promise<VariantInfo[]>;
  selectedVariantId(): string | null;
  /** As if Run had been pressed in the window. */
  startRun(deviceId: string, variantId?: string): Promise<Outcome>;
  /** False when nothing runs. */
  stopRun(): boolean;
  monitor: RunMonitor;
  logs: ConsoleLogs;
  /** The console of the checkout on screen. */
  logConsole(): string;
  followedApp(): { app: string; session: string } | null;
  /** False without a window. */
  openLedgra(): boolean;
  screen(deviceId: string): Promise<Outcome<{ value: Buffer }>>;
  views(deviceId: string): Promise<Outcome<{ value: ViewDump }>>;
  shrinkPng(png: Buffer, longestSide: number): Promise<Buffer>;
}

type Args = Record<string, unknown>;
type Chosen = { device: DeviceInfo; reason: string; variant?: VariantInfo; variantId?: string };

const LEVELS = 'VDIWEFA';
const STOP_MS = 10_000;
const FEW_LINES = 10;
const PHASES: Record<RunPhase, string> = {
  idle: 'No run yet.',
  starting: 'Starting',
  booting: 'Starting the device',
  building: 'Building',
  installing: 'Installing',
  launching: 'Launching',
  running: 'Running',
  succeeded: 'Finished',
  failed: 'Failed',
  stopped: 'Stopped',
};

const refuse = (error: string) => toolText(error, true);
const waitOf = (args: Args, fallback = 0) => numberArg(args, 'wait_seconds', fallback, MAX_WAIT_SECONDS) * 1_000;
const linesOf = (args: Args) => numberArg(args, 'lines', DEFAULT_LOG_LINES, MAX_LOG_LINES);

export class McpTools {
  #worktrees: WorktreeTools;

  constructor(private host: McpToolsHost) {
    this.#worktrees = new WorktreeTools(host);
  }

  call(name: string, args: Args, caller: McpCaller): Promise<ToolResult> {
    const here = (job: () => Promise<ToolResult>) => this.#inOpenFolder(caller, job);
    switch (name) {
      case 'list_devices':
        return here(() => this.#listDevices());
      case 'list_variants':
        return here(() => this.#listVariants());
      case 'run_app':
        return here(() => this.#runApp(args, caller));
      case 'run_status':
        return this.#runStatus(args, caller);
      case 'stop_run':
        return here(() => this.#stopRun(caller));
      case 'read_log':
        return here(() => this.#readLog(args));
      case 'screenshot':
        return this.#screenshot(args);
      case 'ui_tree':
        return this.#uiTree(args);
      case 'list_worktrees':
        return this.#worktrees.list(caller.cwd);
      case 'open_worktree':
        return this.#worktrees.open(args, caller.cwd);
      case 'new_worktree':
        return this.#worktrees.create(args, caller.cwd);
      case 'list_requests':
        return Promise.resolve(toolText('Proxy is not running.'));
      default:
        return Promise.resolve(refuse(`This version of Tarvik cannot do what ${name} asks yet.`));
    }
  }

  /** Agents that work elsewhere leave this project's devices and runs alone. */
  async #inOpenFolder({ cwd }: McpCaller, job: () => Promise<ToolResult>): Promise<ToolResult> {
    const root = await this.host.rootPath();
    if (root === null) return refuse('Tarvik has no folder open. Open the project in Tarvik first.');
    if (cwd === null || inside(cwd, root)) return job();
    return refuse(
      `Tarvik has ${root} open, but this agent is working in ${cwd}. Open that folder in Tarvik to run it from there.`,
    );
  }

  // Devices and variants

  async #listDevices(): Promise<ToolResult> {
    const devices = await this.host.devices();
    const chosen = chooseDevice(devices, this.host.selectedDeviceId());
    const usual =
      'device' in chosen
        ? `run_app without device uses ${chosen.device.name} (${chosen.reason}).`
        : 'run_app needs a device: none is running and none is chosen.';
    return toolText(`${deviceListing(devices)}\n\n${usual}`);
  }

  async #listVariants(): Promise<ToolResult> {
    const variants = await this.host.variants();
    const selected = this.host.selectedVariantId();
    const providers = [...new Set(variants.map(({ providerId }) => providerId))];
    const defaults = providers
      .flatMap((provider) => defaultVariant(variants, provider, selected) ?? [])
      .map(({ name, providerLabel }) => `${name} for ${providerLabel}`);
    const usual = defaults.length > 0 ? `\n\nrun_app without variant builds ${defaults.join(', and ')}.` : '';
    return toolText(variantListing(variants, selected) + usual);
  }

  async #runTarget(args: Args): Promise<Chosen | { error: string }> {
    const asked = { device: stringArg(args, 'device'), variant: stringArg(args, 'variant') };
    const [devices, variants] = await Promise.all([this.host.devices(), this.host.variants()]);
    const selectedDevice = this.host.selectedDeviceId();
    const selectedVariant = this.host.selectedVariantId();
    const usual = chooseDevice(devices, selectedDevice, asked.device);
    if (asked.variant === undefined) {
      if ('error' in usual) return usual;
      return { ...usual, variant: defaultVariant(variants, usual.device.providerId, selectedVariant) };
    }
    const choose = (provider?: string) => chooseVariant(variants, asked.variant!, selectedVariant, provider);
    if (asked.device !== undefined) {
      if ('error' in usual) return usual;
      const found = choose(usual.device.providerId);
      return 'error' in found ? found : { ...usual, ...found, variantId: found.variant.id };
    }
    let found = choose();
    // The same name may stand for an app on two platforms: the usual device decides.
    if ('error' in found && found.ambiguous && 'device' in usual) found = choose(usual.device.providerId);
    if ('error' in found) return found;
    const { variant } = found;
    if ('device' in usual && usual.device.providerId === variant.providerId) {
      return { ...usual, variant, variantId: variant.id };
    }
    const own = devices.filter(({ providerId }) => providerId === variant.providerId);
    const device = chooseDevice(own, selectedDevice);
    if ('error' in device) return { error: `${variant.name} is built for ${variant.providerLabel}. ${device.error}` };
    return { ...device, variant, variantId: variant.id };
  }

  // Runs

  get #isBusy(): boolean {
    const { phase } = this.host.monitor.state;
    return phase !== 'idle' && !isEnded(phase);
  }

  async #runApp(args: Args, caller: McpCaller): Promise<ToolResult> {
    if (this.#isBusy) {
      const busy = 'A run is already in progress. Call run_status to follow it, or stop_run to stop it first.';
      return refuse(`${busy}\n\n${this.#statusText(caller, FEW_LINES)}`);
    }
    const target = await this.#runTarget(args);
    if ('error' in target) return refuse(target.error);
    const { device, reason, variant, variantId } = target;
    const started = await this.host.startRun(device.id, variantId);
    if (!started.ok) return refuse(started.error || 'The run could not start.');
    await this.#until(waitOf(args, RUN_WAIT_SECONDS), () => this.host.monitor.state.launched || !this.#isBusy);
    const using = `Using ${device.name} (${reason})${variant ? `, building ${variant.name}` : ''}.`;
    const failed = this.host.monitor.state.phase === 'failed';
    return toolText(`${using}\n${this.#statusText(caller, DEFAULT_LOG_LINES)}`, failed);
  }

  async #runStatus(args: Args, caller: McpCaller): Promise<ToolResult> {
    const wait = waitOf(args);
    const { monitor } = this.host;
    if (wait > 0 && this.#isBusy) await monitor.waitForChange(monitor.version, wait);
    return toolText(this.#statusText(caller, linesOf(args), stringArg(args, 'filter')));
  }

  async #stopRun(caller: McpCaller): Promise<ToolResult> {
    if (!this.#isBusy || !this.host.stopRun()) return toolText('Nothing is running.');
    await this.#until(STOP_MS, () => !this.#isBusy);
    return toolText(this.#statusText(caller, FEW_LINES));
  }

  async #until(ms: number, isThere: () => boolean): Promise<void> {
    const { monitor } = this.host;
    const deadline = performance.now() + ms;
    while (!isThere()) {
      const left = deadline - performance.now();
      if (left <= 0) return;
      await monitor.waitForChange(monitor.version, left);
    }
  }

  #statusText({ cwd }: McpCaller, lines: number, filter?: string): string {
    const { phase, folder, mode, device, app, launched, error, startedAt, endedAt } = this.host.monitor.state;
    if (phase === 'idle') return 'No run yet. Call run_app to start one.';
    const seconds = Math.max(0, Math.round(((endedAt ?? 0) - (startedAt ?? 0)) / 1_000));
    const took = isEnded(phase) && startedAt !== null ? ` after ${seconds}s` : '';
    const text = [`${mode === 'build' ? 'Build' : 'Run'}${device ? ` on ${device}` : ''}: ${PHASES[phase]}${took}.`];
    // There is one run for all agents: who takes another's for their own reports work that nobody has seen.
    if (cwd !== null && folder && !inside(cwd, folder)) {
      const running = isEnded(phase) ? '' : ' Ask the developer before you stop it.';
      text.push(`That is the code of ${folder}, not of ${cwd}, where this agent works.${running}`);
    }
    if (app) text.push(`App: ${app}${launched ? ', launched' : ''}.`);
    if (phase === 'failed' && error) text.push(`Error: ${error}`);
    if (phase === 'running') {
      text.push(
        'The app is running and its log is followed until stop_run. Call run_status with wait_seconds to watch it.',
      );
    } else if (phase === 'succeeded' && launched) text.push('The app is running on the device.');
    else if (!isEnded(phase)) text.push('Still going. Call run_status with wait_seconds to wait for it.');
    if (lines <= 0) return text.join('\n');

    const log = this.host.monitor.tail(lines, filter);
    const filtered = filter === undefined ? '' : ` containing "${filter}"`;
    const head =
      log.total === 0 ? `Log: no lines${filtered}.` : `Log, last ${log.lines.length} of ${log.total} lines${filtered}:`;
    return [...text, '', head, ...log.lines].join('\n');
  }

  // The log panel

  async #readLog(args: Args): Promise<ToolResult> {
    const { logs } = this.host;
    const priority = stringArg(args, 'level')?.[0]?.toUpperCase();
    if (priority !== undefined && !LEVELS.includes(priority)) return refuse('level is one of V, D, I, W, E or F.');
    const filter = stringArg(args, 'filter');
    const wait = waitOf(args);
    const console = this.host.logConsole();
    const opened = await this.#openLedgraFor(console);

    const given = args['after'];
    /** Who reads on after this line misses nothing: the start of one that has not ended is read again with its rest. */
    const newestWhole = () => logs.tail(console, { count: 0, whole: true }).last;
    const isGiven = typeof given === 'number' && Number.isFinite(given);
    // Who waits without a line to go on from means what is still to come.
    const after = isGiven ? Math.max(0, Math.floor(given)) : wait > 0 ? newestWhole() : 0;
    const query = {
      count: linesOf(args),
      after,
      ...(filter !== undefined && { filter }),
      ...(priority && { priority }),
    };
    if (wait > 0) await logs.waitForLine(console, { ...query, whole: true }, wait);
    const { lines, matched, last, first } = logs.tail(console, query);
    const text = [this.#appLogNote(console, opened)];

    const conditions = [
      priority && `at level ${priority} or above`,
      filter !== undefined && `containing "${filter}"`,
      after > 0 && `after line ${after}`,
    ].filter(Boolean);
    const which = conditions.length > 0 ? ` ${conditions.join(', ')}` : '';
    if (after > 0 && after + 1 < first) text.push(`Lines before ${first} are no longer kept.`);
    text.push('');
    if (last === 0) text.push('Ledgra is empty.');
    else if (matched === 0) text.push(`No lines${which}.`);
    else if (lines.length === matched) text.push(`${matched} ${matched === 1 ? 'line' : 'lines'}${which}:`);
    else text.push(`The last ${lines.length} of ${matched} lines${which}:`);
    text.push(...lines.map((line) => `${line.number}: ${line.text}`));
    if (last > 0) {
      text.push('', `The newest line is ${last}. Pass after: ${newestWhole()} to read only what comes next.`);
    }
    return toolText(text.join('\n'));
  }

  /** Where no app's log is followed but one could be, opens the panel for that; answers the device's name. */
  async #openLedgraFor(console: string): Promise<string | null> {
    if (this.host.followedApp()?.session === console || this.#runsIn(console)) return null;
    const chosen = (await this.host.devices()).find(({ id }) => id === this.host.selectedDeviceId());
    const isThere = chosen?.providerId === 'android' && chosen.state === 'online';
    return isThere && this.host.openLedgra() ? chosen.name : null;
  }

  /** Whose log the panel follows now. */
  #appLogNote(console: string, opened: string | null): string {
    const followed = this.host.followedApp();
    if (followed?.session === console) return `Ledgra is following the log of ${followed.app}.`;
    if (this.#runsIn(console)) return "A run is in progress. Ledgra follows the app's log once it has launched it.";
    if (opened !== null) {
      return `Opened Ledgra in Tarvik, which follows the app's log on ${opened} from now on. Pass wait_seconds to wait for its lines.`;
    }
    return 'No app log is followed. Ledgra follows the Android app chosen in Tarvik during a run, and while it is open with that device running. iOS app logs are not in Ledgra yet.';
  }

  #runsIn(console: string): boolean {
    return this.#isBusy && this.host.monitor.session === console;
  }

  // The screen

  /** The last run's device, unless another is asked for. */
  async #lookedAt(args: Args): Promise<DeviceInfo | { error: string }> {
    const asked = stringArg(args, 'device');
    const devices = await this.host.devices();
    // A stopped emulator and its running self share a name.
    const last = asked === undefined ? devices.filter(({ name }) => name === this.host.monitor.state.device) : [];
    let device = last.find(({ state }) => state === 'online') ?? last[0];
    if (!device) {
      const chosen = chooseDevice(devices, this.host.selectedDeviceId(), asked);
      if ('error' in chosen) return chosen;
      device = chosen.device;
    }
    return device.state === 'online' ? device : { error: `${device.name} is not running. Call run_app first.` };
  }

  async #screenshot(args: Args): Promise<ToolResult> {
    const device = await this.#lookedAt(args);
    if ('error' in device) return refuse(device.error);
    const captured = await this.host.screen(device.id);
    if (!captured.ok) return refuse(captured.error);
    let png = captured.value;
    const size = pngSize(png);
    if (!size) return refuse(`${device.name} sent something that is not a PNG.`);
    let shown = size;
    if (Math.max(size.width, size.height) > MAX_SCREENSHOT_SIDE) {
      // Half a picture, for one, cannot be read.
      const smaller = await this.host.shrinkPng(png, MAX_SCREENSHOT_SIDE).catch(() => null);
      if (!smaller) return refuse(`Could not capture ${device.name}.`);
      png = smaller;
      shown = pngSize(png) ?? size;
    }
    const scaled = shown.width === size.width ? '' : `, scaled down from ${size.width}x${size.height}`;
    const text = `The screen of ${device.name}, ${shown.width}x${shown.height}${scaled}.`;
    return {
      content: [
        { type: 'text', text },
        { type: 'image', data: png.toString('base64'), mimeType: 'image/png' },
      ],
    };
  }

  async #uiTree(args: Args): Promise<ToolResult> {
    const device = await this.#lookedAt(args);
    if ('error' in device) return refuse(device.error);
    if (device.providerId !== 'android') {
      return refuse('ui_tree is for Android only for now. Call screenshot to see the screen.');
    }
    const read = await this.host.views(device.id);
    if (!read.ok) return refuse(read.error);
    const { format, text } = read.value;
    const nested = format === 'uiautomator';
    const tree = nested ? uiautomatorTree(text) : layoutTree(text);
    if (!tree) return refuse(`${device.name} showed no views that could be read.`);
    const app = nested ? dumpPackage(text) : null;
    return toolText(`Views on ${device.name}${app ? ` in ${app}` : ''}, in the device's pixels:\n${tree}`);
  }
}
