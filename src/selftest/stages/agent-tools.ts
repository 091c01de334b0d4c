import { git } from '../git.ts';
import { mcpClient } from '../mcp-client.ts';
import { workflow } from '../workflow.ts';

const STAGE = "agent tools: an agent lists and calls Tarvik's tools";
const EXPECTED_TOOLS = [
  ...['run_app', 'run_status', 'stop_run', 'read_log', 'screenshot', 'ui_tree', 'check_setup', 'fix_setup'],
  ...['list_devices', 'list_variants', 'list_worktrees', 'open_worktree', 'new_worktree', 'start_proxy', 'stop_proxy'],
  ...['list_requests', 'read_request', 'mock_response', 'add_rule', 'list_rules', 'edit_rule', 'remove_rule'],
  ...['replay_request', 'send_request', 'resume_request'],
];
/** What the proxy was called once. */
const isOldName = (text: string) => /glimmet/i.test(text);

interface Result {
  content?: { text?: string }[];
  isError?: boolean;
}

/** The relay is started as an agent would start it, and answers with what the window shows. */
export const agentTools = workflow('agent tools', async ({ evaluate, problems, focus, folder, lent }) => {
  await evaluate(STAGE, async () => ({}));
  if (!focus.covers(STAGE)) return {};
  const client = mcpClient(lent.agentLaunch, folder!);
  const call = async (name: string) => {
    const { result } = await client.request('tools/call', { name, arguments: {} });
    const { content = [], isError } = (result ?? {}) as Result;
    return { text: content.map(({ text }) => text ?? '').join('\n'), error: isError === true };
  };
  const seen: {
    toolsServer?: string | null;
    toolsInstructionsProxy?: boolean;
    toolsMissing?: string[];
    toolsOldNames?: string[];
    toolsWorktrees?: boolean;
    toolsVariants?: boolean;
    toolsVariantsText?: string;
    toolsRunStatus?: boolean;
    toolsRequests?: boolean;
    toolsDevices?: boolean;
    toolsLog?: boolean;
    toolsUnknownRefused?: boolean;
    toolsError?: string;
  } = {};
  try {
    const { result: hello } = await client.request('initialize', {
      protocolVersion: '2025-06-18',
      capabilities: {},
      clientInfo: { name: 'tarvik-smoke', version: '1' },
    });
    const { serverInfo, instructions = '' } = (hello ?? {}) as {
      serverInfo?: { name?: string };
      instructions?: string;
    };
    seen.toolsServer = serverInfo?.name ?? null;
    seen.toolsInstructionsProxy = instructions.includes('use Proxy') && !isOldName(instructions);
    client.notify('notifications/initialized');

    const { result: list } = await client.request('tools/list', {});
    const names = ((list?.tools ?? []) as { name: string }[]).map(({ name }) => name);
    seen.toolsMissing = EXPECTED_TOOLS.filter((name) => !names.includes(name));
    seen.toolsOldNames = names.filter(isOldName);

    const branch = await git(folder!, 'rev-parse', '--abbrev-ref', 'HEAD');
    const worktrees = await call('list_worktrees');
    seen.toolsWorktrees = !worktrees.error && branch !== '' && worktrees.text.includes(branch);
    const variants = await call('list_variants');
    const isNamed = (variant: string) => variants.text.includes(variant);
    seen.toolsVariants = !variants.error && ['freeDebug', 'paidRelease'].every(isNamed);
    seen.toolsVariantsText = variants.text.slice(0, 200);
    seen.toolsRunStatus = !(await call('run_status')).error;
    seen.toolsRequests = (await call('list_requests')).text.includes('not running');
    seen.toolsDevices = !(await call('list_devices')).error;
    seen.toolsLog = (await call('read_log')).text !== '';
    const unknown = await call('no_such_tool');
    seen.toolsUnknownRefused = unknown.error || unknown.text === '';
  } catch (error) {
    seen.toolsError = (error as Error).message;
  } finally {
    client.close();
  }
  if (seen.toolsError !== undefined) {
    problems.push(`an agent's MCP client got no answer: ${seen.toolsError}`);
    return seen;
  }
  const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
  const { toolsMissing: missing = [], toolsOldNames: old = [] } = seen;
  check(seen.toolsServer, "Tarvik's MCP server did not say who it is");
  check(seen.toolsInstructionsProxy, 'the instructions agents get do not point them at Proxy, or still say Glimmet');
  check(missing.length === 0, `agents are not offered ${missing.join(', ')}`);
  check(old.length === 0, `agents are still offered ${old.join(', ')}`);
  check(seen.toolsWorktrees, 'list_worktrees did not list the repository it was asked from');
  check(seen.toolsVariants, `list_variants did not read the fixture's flavours: ${seen.toolsVariantsText}`);
  check(
    seen.toolsRunStatus && seen.toolsDevices && seen.toolsLog,
    'run_status, list_devices or read_log failed for an agent in the open project',
  );
  check(seen.toolsRequests, 'list_requests did not say the proxy is not running');
  check(seen.toolsUnknownRefused, 'a tool that does not exist was answered as if it did');
  return seen;
});
