/** What the tools of every subject are made of. */
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { worktreeAround } from '../../core/git/checkout-folder.ts';
import { DEFAULT_LOG_LINES, MAX_LOG_LINES, MAX_WAIT_SECONDS } from '../../shared/mcp/limits.ts';
import { numberArg, type ToolResult, toolText } from '../../shared/mcp/protocol.ts';
import type { ToolName } from '../../shared/mcp/tools.ts';
import { inside } from '../../shared/paths.ts';
import { ownerOf } from '../folder/repository-of.ts';
import type { AgentPlace, McpCaller } from './mcp-bridge.ts';

export type Args = Record<string, unknown>;
/** Carries out what an agent asks, and answers in sentences written for it. */
type AgentTool = (args: Args, caller: McpCaller) => Promise<ToolResult>;
/** The tools of one subject, by the names under which agents know them. */
export type Tools<Name extends ToolName> = Readonly<Record<Name, AgentTool>>;

export const refuse = (error: string) => toolText(error, true);
export const waitOf = (args: Args, fallback = 0) => numberArg(args, 'wait_seconds', fallback, MAX_WAIT_SECONDS) * 1_000;
export const linesOf = (args: Args) => numberArg(args, 'lines', DEFAULT_LOG_LINES, MAX_LOG_LINES);

/** The folder in the window. */
export type Workspace = { readonly rootPath: string | null };
/** @param folder the one that was open when the agent asked: the window may go elsewhere while the tool is at work */
type FolderTool = (args: Args, caller: McpCaller, folder: string) => Promise<ToolResult>;

/** What is read for the folder in the window is no answer about the one that an agent meant. */
export const MOVED = refuse('The window has moved on to another folder.');

/** Makes tools that leave this project's devices and runs alone when the agent works elsewhere. */
export function inOpenFolder(workspace: Workspace): (tool: FolderTool) => AgentTool {
  return (tool) => async (args, caller) => {
    const { rootPath } = workspace;
    if (rootPath !== null && (await worksIn(caller, rootPath))) return tool(args, caller, rootPath);
    return refuseElsewhere(caller, rootPath);
  };
}

export async function refuseElsewhere({ cwd }: McpCaller, open: string | null): Promise<ToolResult> {
  if (open === null) return refuse('Tarvik has no folder open. Open the project in Tarvik first.');
  return refuse(
    `Tarvik has ${await realOf(open)} open, but this agent is working in ${cwd}. Open that folder in Tarvik to run it from there.`,
  );
}

/** One that does not say where it works means what is on screen. */
const worksIn = async ({ cwd }: McpCaller, folder: string) => cwd === null || inside(cwd, await realOf(folder));

/** A worktree that lies in the main checkout has code of its own. */
export const isCodeOf = (folder: string, cwd: string) =>
  inside(cwd, folder) && !inside(worktreeAround(cwd)?.record ?? '', join(folder, '.git'));

const realOf = (folder: string) => realpath(folder).catch(() => folder);

export interface ReachHost {
  workspace: Workspace;
  /** Where the agents of chats work. */
  chatFolder(): Promise<string>;
}

/**
 * Whose requests, runs and devices an agent gets to: those of the open folder around it, else its own, by what `ownerOf`
 * answers. Undefined: everybody's, for those of chats, which belong to no project.
 */
export async function reachOf({ workspace, chatFolder }: ReachHost, caller: McpCaller): Promise<string | undefined> {
  const { cwd } = caller;
  if (cwd !== null && inside(cwd, await chatFolder())) return undefined;
  const { rootPath } = workspace;
  return ownerOf(cwd === null || (rootPath !== null && (await worksIn(caller, rootPath))) ? rootPath : cwd);
}

/** How long (ms) the shells may take to say whose they are: where these hang, the tools go on. */
const SHELLS_MS = 1_000;

interface WindowOfAgents extends ReachHost {
  /** Whether an agent that works in this folder is in a shell or a chat of the window. */
  hasAgentIn(folder: string): Promise<boolean>;
  /** Whether the process was started in a shell of the window. */
  hasStarted(pid: number): Promise<boolean>;
}

/**
 * Of several windows an agent belongs to the one that has the nearest folder around it on screen; where that tells
 * nothing to the one that it is in, else to one with its project on screen.
 */
export async function nearnessOf({ cwd, pid }: AgentPlace, window: WindowOfAgents): Promise<number> {
  const { rootPath } = window.workspace;
  const found = Promise.all([window.hasAgentIn(cwd), window.hasStarted(pid)]);
  const [hasAgent, hasStarted] = await Promise.race([found, sleep(SHELLS_MS, [false, false], { ref: false })]);
  // All Codex share one server, which the first of them has started: what works there tells more.
  const isHere = 2 * Number(hasAgent) + Number(hasStarted);
  // Chats belong to no folder, also where one around all of them is open.
  if (rootPath === null || inside(cwd, await window.chatFolder())) return 2 * isHere;
  const [root, own, its] = await Promise.all([realOf(rootPath), ownerOf(rootPath), ownerOf(cwd)]);
  return 8 * (isCodeOf(root, cwd) ? root.length : 0) + 2 * isHere + Number(own === its);
}
