import type { ToolName } from '../../shared/mcp/tools.ts';
import { deviceTools, type DeviceToolsHost } from './device-tools.ts';
import { logTools, type LogToolsHost } from './log-tools.ts';
import { proxyTools, type ProxyToolsHost } from './proxy-tools.ts';
import { runTools, type RunToolsHost } from './run-tools.ts';
import { screenTools, type ScreenToolsHost } from './screen-tools.ts';
import { setupTools, type SetupToolsHost } from './setup-tools.ts';
import type { Tools } from './tool.ts';
import { worktreeTools, type WorktreeToolsHost } from './worktree-tools.ts';

type Host = ProxyToolsHost &
  DeviceToolsHost &
  RunToolsHost &
  LogToolsHost &
  ScreenToolsHost &
  SetupToolsHost &
  WorktreeToolsHost;

/** All that agents are offered, by subject; one that is declared and stands in no subject does not compile. */
export function agentTools(host: Host): Tools<ToolName> {
  return {
    ...deviceTools(host),
    ...runTools(host),
    ...logTools(host),
    ...screenTools(host),
    ...worktreeTools(host),
    ...proxyTools(host),
    ...setupTools(host),
  };
}
