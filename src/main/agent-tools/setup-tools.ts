import { realpath } from 'node:fs/promises';
import { RUN_WAIT_SECONDS } from '../../shared/mcp/limits.ts';
import type { PlatformSetup } from '../setup/platform-setup.ts';
import { inOpenFolder, type Tools, waitOf } from './tool.ts';

export interface SetupToolsHost {
  workspace: { readonly rootPath: string | null };
  setup: PlatformSetup;
}

export function setupTools({ workspace, setup }: SetupToolsHost): Tools<'check_setup' | 'fix_setup'> {
  const here = inOpenFolder(workspace);
  return {
    check_setup: here(async () => setup.check(await realpath(workspace.rootPath!))),
    fix_setup: here(async (args) => setup.fix(await realpath(workspace.rootPath!), waitOf(args, RUN_WAIT_SECONDS))),
  };
}
