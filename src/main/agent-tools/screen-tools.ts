import type { DeviceInfo } from '../../shared/devices.ts';
import { MAX_SCREENSHOT_SIDE } from '../../shared/mcp/limits.ts';
import { stringArg, type ToolResult, toolText } from '../../shared/mcp/protocol.ts';
import { type DeviceInspector, pngSize } from '../devices/device-inspector.ts';
import type { Devices } from '../devices/devices.ts';
import { ownerOf } from '../folder/repository-of.ts';
import type { RunMonitor } from '../tasks/run-monitor.ts';
import { chooseDevice } from './choices.ts';
import type { McpCaller } from './mcp-bridge.ts';
import { shrinkPng } from './shrink-png.ts';
import { reachesRun } from './run-tools.ts';
import { type Args, type ReachHost, reachOf, refuse, refuseElsewhere, type Tools } from './tool.ts';
import { dumpPackage, layoutTree, uiautomatorTree } from './view-tree.ts';

export interface ScreenToolsHost extends ReachHost {
  devices: Pick<Devices, 'getDevices' | 'getSelectedDeviceId'>;
  monitor: RunMonitor;
  inspector: Pick<DeviceInspector, 'screen' | 'views'>;
}

export function screenTools(host: ScreenToolsHost): Tools<'screenshot' | 'ui_tree'> {
  const { inspector } = host;
  return {
    async screenshot(args, caller) {
      const device = await lookedAt(host, args, caller);
      if ('content' in device) return device;
      const captured = await inspector.screen(device.id);
      if (!captured.ok) return refuse(captured.error);
      let png = captured.value;
      const size = pngSize(png);
      if (!size) return refuse(`${device.name} sent something that is not a PNG.`);
      let shown = size;
      if (Math.max(size.width, size.height) > MAX_SCREENSHOT_SIDE) {
        // Half a picture, for one, cannot be read.
        const smaller = await shrinkPng(png, MAX_SCREENSHOT_SIDE).catch(() => null);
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
    },
    async ui_tree(args, caller) {
      const device = await lookedAt(host, args, caller);
      if ('content' in device) return device;
      if (device.providerId !== 'android') {
        return refuse('ui_tree is for Android only for now. Call screenshot to see the screen.');
      }
      const read = await inspector.views(device.id);
      if (!read.ok) return refuse(read.error);
      const { format, text } = read.value;
      const nested = format === 'uiautomator';
      const tree = nested ? uiautomatorTree(text) : layoutTree(text);
      if (!tree) return refuse(`${device.name} showed no views that could be read.`);
      const app = nested ? dumpPackage(text) : null;
      return toolText(`Views on ${device.name}${app ? ` in ${app}` : ''}, in the device's pixels:\n${tree}`);
    },
  };
}

/**
 * The last run's device, unless another is asked for. Devices are the open project's; another agent sees only the one on
 * which its own app ran last.
 */
async function lookedAt(host: ScreenToolsHost, args: Args, caller: McpCaller): Promise<DeviceInfo | ToolResult> {
  const { devices, monitor, workspace } = host;
  const asked = stringArg(args, 'device');
  const [all, own, ofOpen, isOwnRun] = await Promise.all([
    devices.getDevices(),
    reachOf(host, caller),
    ownerOf(workspace.rootPath),
    reachesRun(host, caller),
  ]);
  const ranLast = ({ name }: DeviceInfo) => isOwnRun && name === monitor.state.device;
  // A stopped emulator and its running self share a name.
  const last = asked === undefined ? all.filter(ranLast) : [];
  let device = last.find(({ state }) => state === 'online') ?? last[0];
  if (!device) {
    const chosen = chooseDevice(all, devices.getSelectedDeviceId(), asked);
    if ('error' in chosen) return refuse(chosen.error);
    device = chosen.device;
  }
  if (own !== undefined && own !== ofOpen && !ranLast(device)) return refuseElsewhere(caller, workspace.rootPath);
  return device.state === 'online' ? device : refuse(`${device.name} is not running. Call run_app first.`);
}
