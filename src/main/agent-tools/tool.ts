/** What the tools of every subject are made of. */
import { realpath } from 'node:fs/promises';
import { DEFAULT_LOG_LINES, MAX_LOG_LINES, MAX_WAIT_SECONDS } from '../../shared/mcp/limits.ts';
import { numberArg, type ToolResult, toolText } from '../../shared/mcp/protocol.ts';
import type { ToolName } from '../../shared/mcp/tools.ts';
import { inside } from '../../shared/paths.ts';
import type { McpCaller } from './mcp-bridge.ts';

export type Args = Record<string, unknown>;
/** Carries out what an agent asks, and answers in sentences written for it. */
type AgentTool = (args: Args, caller: McpCaller) => Promise<ToolResult>;
/** The tools of one subject, by the names under which agents know them. */
export type Tools<Name extends ToolName> = Readonly<Record<Name, AgentTool>>;

export const refuse = (error: string) => toolText(error, true);
export const waitOf = (args: Args, fallback = 0) => numberArg(args, 'wait_seconds', fallback, MAX_WAIT_SECONDS) * 1_000;
export const linesOf = (args: Args) => numberArg(args, 'lines', DEFAULT_LOG_LINES, MAX_LOG_LINES);

/** Makes tools that leave this project's devices and runs alone when the agent works elsewhere. */
export function inOpenFolder(workspace: { readonly rootPath: string | null }): (tool: AgentTool) => AgentTool {
  return (tool) => async (args, caller) => {
    const { rootPath } = workspace;
    if (rootPath === null) return refuse('Tarvik has no folder open. Open the project in Tarvik first.');
    const root = await realpath(rootPath).catch(() => rootPath);
    const { cwd } = caller;
    if (cwd === null || inside(cwd, root)) return tool(args, caller);
    return refuse(
      `Tarvik has ${root} open, but this agent is working in ${cwd}. Open that folder in Tarvik to run it from there.`,
    );
  };
}
