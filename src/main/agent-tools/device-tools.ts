import { toolText } from '../../shared/mcp/protocol.ts';
import type { Devices } from '../devices/devices.ts';
import type { WorkspaceService } from '../workspace/workspace-service.ts';
import { chooseDevice, defaultVariant, deviceListing, variantListing } from './choices.ts';
import { inOpenFolder, MOVED, type Tools } from './tool.ts';

export interface DeviceToolsHost {
  devices: Pick<Devices, 'getDevices' | 'getSelectedDeviceId'>;
  workspace: Pick<WorkspaceService, 'rootPath' | 'getVariantInfos' | 'getSelectedVariantId'>;
}

export function deviceTools({ devices, workspace }: DeviceToolsHost): Tools<'list_devices' | 'list_variants'> {
  const here = inOpenFolder(workspace);
  return {
    list_devices: here(async () => {
      const all = await devices.getDevices();
      const chosen = chooseDevice(all, devices.getSelectedDeviceId());
      const usual =
        'device' in chosen
          ? `run_app without device uses ${chosen.device.name} (${chosen.reason}).`
          : 'run_app needs a device: none is running and none is chosen.';
      return toolText(`${deviceListing(all)}\n\n${usual}`);
    }),
    list_variants: here(async (_, __, folder) => {
      const variants = await workspace.getVariantInfos();
      if (workspace.rootPath !== folder) return MOVED;
      const selected = workspace.getSelectedVariantId();
      const providers = [...new Set(variants.map(({ providerId }) => providerId))];
      const defaults = providers
        .flatMap((provider) => defaultVariant(variants, provider, selected) ?? [])
        .map(({ name, providerLabel }) => `${name} for ${providerLabel}`);
      const usual = defaults.length > 0 ? `\n\nrun_app without variant builds ${defaults.join(', and ')}.` : '';
      return toolText(variantListing(variants, selected) + usual);
    }),
  };
}
