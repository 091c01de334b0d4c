import { toolText } from '../../shared/mcp/protocol.ts';
import type { ToolName } from '../../shared/mcp/tools.ts';
import { deviceTools, type DeviceToolsHost } from './device-tools.ts';
import { logTools, type LogToolsHost } from './log-tools.ts';
import { runTools, type RunToolsHost } from './run-tools.ts';
import { screenTools, type ScreenToolsHost } from './screen-tools.ts';
import { setupTools, type SetupToolsHost } from './setup-tools.ts';
import { refuse, type Tools } from './tool.ts';
import { worktreeTools, type WorktreeToolsHost } from './worktree-tools.ts';

type Host = DeviceToolsHost & RunToolsHost & LogToolsHost & ScreenToolsHost & SetupToolsHost & WorktreeToolsHost;

/** All that agents are offered, by subject; one that is declared and stands in no subject does not compile. */
export function agentTools(host: Host): Tools<ToolName> {
  return {
    ...deviceTools(host),
    ...runTools(host),
    ...logTools(host),
    ...screenTools(host),
    ...worktreeTools(host),
    list_requests: async () => toolText('Proxy is not running.'),
    ...cannotYet('read_request', 'start_proxy', 'stop_proxy', 'replay_request', 'send_request', 'resume_request'),
    ...cannotYet('list_rules', 'mock_response', 'add_rule', 'edit_rule', 'remove_rule'),
    ...setupTools(host),
  };
}

function cannotYet<Name extends ToolName>(...names: Name[]): Tools<Name> {
  const tools = names.map((name) => {
    const answer = refuse(`This version of Tarvik cannot do what ${name} asks yet.`);
    return [name, async () => answer];
  });
  return Object.fromEntries(tools);
}
