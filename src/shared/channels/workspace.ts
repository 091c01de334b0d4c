import type { DeviceInfo, VariantInfo } from '../devices.ts';
import type { OpenedWorkspace } from '../folder.ts';
import type { SyncOutcome, TaskRow } from '../runs.ts';
import type { Toolchain } from '../workspace.ts';
import { request } from './kinds.ts';

export const workspace = {
  openFolderDialog: request<() => OpenedWorkspace | null>('workspace:openDialog'),
  openFolder: request<(folder: string) => OpenedWorkspace | null>('workspace:open'),
  syncWorkspace: request<() => SyncOutcome>('workspace:sync'),
  getToolchains: request<() => Toolchain[]>('workspace:toolchains'),
  getDevices: request<() => DeviceInfo[]>('workspace:devices'),
  getRunningDevices: request<() => DeviceInfo[]>('workspace:runningDevices'),
  /** `again`: also where nothing is known to have changed since they were read. */
  getVariants: request<(again?: boolean) => VariantInfo[]>('workspace:variants'),
  getTasks: request<() => TaskRow[]>('workspace:tasks'),
  getRecentFolders: request<() => string[]>('workspace:recent'),
  forgetFolder: request<(folder: string) => string[]>('workspace:forget'),
  getFavouriteFolders: request<() => string[]>('workspace:favourites'),
  setFavourite: request<(folder: string, on: boolean) => string[]>('workspace:favourite'),
};
