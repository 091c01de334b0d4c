import { stringArg, toolText } from '../../shared/mcp/protocol.ts';
import { counted } from '../../shared/words.ts';
import type { RunService } from '../runs/run-service.ts';
import type { ConsoleLogs } from '../tasks/console-logs.ts';
import type { RunMonitor } from '../tasks/run-monitor.ts';
import type { DeviceToolsHost } from './device-tools.ts';
import { inOpenFolder, linesOf, refuse, type Tools, waitOf } from './tool.ts';

export interface LogToolsHost extends DeviceToolsHost {
  logs: ConsoleLogs;
  monitor: RunMonitor;
  runService: Pick<RunService, 'followedApp'>;
  /** The console of a checkout. */
  logConsole(folder: string): string;
  /** False without a window. */
  openLedgra(): boolean;
}

const LEVELS = 'VDIWEFA';

export function logTools(host: LogToolsHost): Tools<'read_log'> {
  const { logs } = host;
  return {
    read_log: inOpenFolder(host.workspace)(async (args, _, folder) => {
      const priority = stringArg(args, 'level')?.[0]?.toUpperCase();
      if (priority !== undefined && !LEVELS.includes(priority)) return refuse('level is one of V, D, I, W, E or F.');
      const filter = stringArg(args, 'filter');
      const wait = waitOf(args);
      const console = host.logConsole(folder);
      const opened = await openLedgraFor(host, folder, console);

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
      const text = [appLogNote(host, console, opened)];

      const conditions = [
        priority && `at level ${priority} or above`,
        filter !== undefined && `containing "${filter}"`,
        after > 0 && `after line ${after}`,
      ].filter(Boolean);
      const which = conditions.length > 0 ? ` ${conditions.join(', ')}` : '';
      if (after + 1 < first && (after > 0 || matched === 0)) text.push(`Lines before ${first} are no longer kept.`);
      text.push('');
      if (last === 0) text.push('Ledgra is empty.');
      else if (matched === 0) text.push(`No lines${which}.`);
      else if (lines.length === matched) text.push(`${counted(matched, 'line')}${which}:`);
      else text.push(`The last ${lines.length} of ${matched} lines${which}:`);
      text.push(...lines.map((line) => `${line.number}: ${line.text}`));
      if (last > 0) {
        text.push('', `The newest line is ${last}. Pass after: ${newestWhole()} to read only what comes next.`);
      }
      return toolText(text.join('\n'));
    }),
  };
}

const runsIn = ({ monitor }: LogToolsHost, console: string) => monitor.isBusy && monitor.session === console;

/** Where no app's log is followed but one could be, opens the panel for that; answers the device's name. */
async function openLedgraFor(host: LogToolsHost, folder: string, console: string): Promise<string | null> {
  if (host.runService.followedApp(console) !== null || runsIn(host, console)) return null;
  const chosen = (await host.devices.getDevices()).find(({ id }) => id === host.devices.getSelectedDeviceId());
  const isThere = chosen?.providerId === 'android' && chosen.state === 'online';
  return isThere && host.workspace.rootPath === folder && host.openLedgra() ? chosen.name : null;
}

/** Whose log the panel follows now. */
function appLogNote(host: LogToolsHost, console: string, opened: string | null): string {
  const followed = host.runService.followedApp(console);
  if (followed !== null) return `Ledgra is following the log of ${followed}.`;
  if (runsIn(host, console)) return "A run is in progress. Ledgra follows the app's log once it has launched it.";
  if (opened !== null) {
    return `Opened Ledgra in Tarvik, which follows the app's log on ${opened} from now on. Pass wait_seconds to wait for its lines.`;
  }
  return 'No app log is followed. Ledgra follows the Android app chosen in Tarvik during a run, and while it is open with that device running. iOS app logs are not in Ledgra yet.';
}
