import { realpath } from 'node:fs/promises';
import { RUN_WAIT_SECONDS } from '../../shared/mcp/limits.ts';
import type { PlatformSetup } from '../setup/platform-setup.ts';
import { inOpenFolder, type Tools, waitOf, type Workspace } from './tool.ts';

export interface SetupToolsHost {
  workspace: Workspace;
  setup: PlatformSetup;
}

export function setupTools({ workspace, setup }: SetupToolsHost): Tools<'check_setup' | 'fix_setup'> {
  const here = inOpenFolder(workspace);
  return {
    check_setup: here(async (_, __, folder) => setup.check(await realpath(folder))),
    fix_setup: here(async (args, _, folder) => setup.fix(await realpath(folder), waitOf(args, RUN_WAIT_SECONDS))),
  };
}
