import { DEFAULT_LOG_LINES, RUN_WAIT_SECONDS } from '../../shared/mcp/limits.ts';
import { stringArg, toolText } from '../../shared/mcp/protocol.ts';
import { inside } from '../../shared/paths.ts';
import type { PageQuestions } from '../questions/questions.ts';
import { ownerOf } from '../folder/repository-of.ts';
import type { RunService } from '../runs/run-service.ts';
import { isEnded, type RunMonitor, type RunPhase } from '../tasks/run-monitor.ts';
import { chooseTarget } from './choices.ts';
import type { DeviceToolsHost } from './device-tools.ts';
import type { McpCaller } from './mcp-bridge.ts';
import { inOpenFolder, isCodeOf, linesOf, type ReachHost, reachOf, refuse, type Tools, waitOf } from './tool.ts';

export interface RunToolsHost extends DeviceToolsHost, ReachHost {
  workspace: DeviceToolsHost['workspace'];
  monitor: RunMonitor;
  runService: Pick<RunService, 'isRunning' | 'cancel' | 'endGone'>;
  questions: Pick<PageQuestions, 'startRun'>;
}

const STOP_MS = 10_000;
/** An app that dies at its start does so within this time: to say that it runs would be too early. */
const FIRST_STEPS_MS = 2_500;
const FEW_LINES = 10;
const OTHERS = 'Tarvik is running the app of another project. Only the developer can stop it.';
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

export function runTools(host: RunToolsHost): Tools<'run_app' | 'run_status' | 'stop_run'> {
  const { devices, workspace, monitor, runService, questions } = host;
  const here = inOpenFolder(workspace);

  /** Of another project's run an agent is told no more than that there is one. */
  async function status(caller: McpCaller, lines: number, filter?: string): Promise<string> {
    if (await reachesRun(host, caller)) return statusText(monitor, caller, lines, filter);
    return monitor.isBusy ? OTHERS : 'No run of this project yet. Call run_app to start one.';
  }

  return {
    run_app: here(async (args, caller, folder) => {
      if (await runService.endGone()) await monitor.until(STOP_MS, () => !monitor.isBusy);
      if (monitor.isBusy) {
        if (!(await reachesRun(host, caller))) return refuse(OTHERS);
        const busy = 'A run is already in progress. Call run_status to follow it, or stop_run to stop it first.';
        return refuse(`${busy}\n\n${await status(caller, FEW_LINES)}`);
      }
      const [all, variants] = await Promise.all([devices.getDevices(), workspace.getVariantInfos()]);
      const target = chooseTarget(
        { devices: all, selectedDevice: devices.getSelectedDeviceId() },
        { variants, selectedVariant: workspace.getSelectedVariantId() },
        { device: stringArg(args, 'device'), variant: stringArg(args, 'variant') },
      );
      if ('error' in target) return refuse(target.error);
      const { device, reason, variant, variantId } = target;
      const started = await questions.startRun(folder, device.id, variantId);
      if (!started.ok) return refuse(started.error || 'The run could not start.');
      await monitor.until(waitOf(args, RUN_WAIT_SECONDS), () => monitor.state.launched || !monitor.isBusy);
      if (monitor.state.launched) await monitor.until(FIRST_STEPS_MS, () => monitor.state.ended || !monitor.isBusy);
      const using = `Using ${device.name} (${reason})${variant ? `, building ${variant.name}` : ''}.`;
      const failed = monitor.state.phase === 'failed';
      return toolText(`${using}\n${await status(caller, DEFAULT_LOG_LINES)}`, failed);
    }),
    async run_status(args, caller) {
      const wait = waitOf(args);
      if (wait > 0 && monitor.isBusy) await monitor.waitForChange(monitor.version, wait);
      return toolText(await status(caller, linesOf(args), stringArg(args, 'filter')));
    },
    stop_run: here(async (_, caller) => {
      const { session } = monitor;
      if (!monitor.isBusy || !runService.isRunning || session === null) return toolText('Nothing is running.');
      if (!(await reachesRun(host, caller))) return refuse(OTHERS);
      runService.cancel(session);
      await monitor.until(STOP_MS, () => !monitor.isBusy);
      return toolText(await status(caller, FEW_LINES));
    }),
  };
}

/** Whether the current or last run is this agent's business. */
export async function reachesRun(host: ReachHost & { monitor: RunMonitor }, caller: McpCaller): Promise<boolean> {
  const own = await reachOf(host, caller);
  for (;;) {
    const { state, folder } = host.monitor;
    const isAround = folder && caller.cwd !== null && inside(caller.cwd, folder);
    const isOwn = own === undefined || state.phase === 'idle' || isAround || (await ownerOf(folder)) === own;
    // Another one may have begun meanwhile.
    if (folder === host.monitor.folder) return Boolean(isOwn);
  }
}

function statusText(monitor: RunMonitor, { cwd }: McpCaller, lines: number, filter?: string): string {
  const { folder } = monitor;
  const { phase, mode, device, app, launched, ended, error, startedAt, endedAt } = monitor.state;
  if (phase === 'idle') return 'No run yet. Call run_app to start one.';
  const seconds = Math.max(0, Math.round(((endedAt ?? 0) - (startedAt ?? 0)) / 1_000));
  const took = isEnded(phase) && startedAt !== null ? ` after ${seconds}s` : '';
  const text = [`${mode === 'build' ? 'Build' : 'Run'}${device ? ` on ${device}` : ''}: ${PHASES[phase]}${took}.`];
  // There is one run for all agents: who takes another's for their own reports work that nobody has seen.
  if (cwd !== null && folder && !isCodeOf(folder, cwd)) {
    const running = isEnded(phase) ? '' : ' Ask the developer before you stop it.';
    text.push(`That is the code of ${folder}, not of ${cwd}, where this agent works.${running}`);
  }
  if (app) text.push(`App: ${app}${launched ? ', launched' : ''}.`);
  if (phase === 'failed' && error) text.push(`Error: ${error}`);
  if (launched && ended) {
    const reason = monitor.crash;
    text.push(reason ? `The app has crashed: ${reason}` : 'The app has ended. Its last lines are in the log.');
    if (phase === 'running') text.push('Its log goes on with its next start, until stop_run.');
  } else if (phase === 'running') {
    text.push(
      'The app is running and its log is followed until stop_run. Call run_status with wait_seconds to watch it.',
    );
  } else if (phase === 'succeeded' && launched) text.push('The app is running on the device.');
  else if (!isEnded(phase)) text.push('Still going. Call run_status with wait_seconds to wait for it.');
  if (lines <= 0) return text.join('\n');

  const log = monitor.tail(lines, filter);
  const filtered = filter === undefined ? '' : ` containing "${filter}"`;
  const head =
    log.total === 0 ? `Log: no lines${filtered}.` : `Log, last ${log.lines.length} of ${log.total} lines${filtered}:`;
  return [...text, '', head, ...log.lines].join('\n');
}
