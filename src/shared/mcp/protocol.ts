/**
 * The Model Context Protocol as Tarvik speaks it: JSON-RPC, one message a line. The program answers with the real
 * tools, and the relay that agents start by itself while the program is closed; nothing is remembered between messages.
 */
import { messageOf } from '../outcome.ts';
import { INSTRUCTIONS, type ToolName, TOOLS } from './tools.ts';

/** Also the name under which agents know the server. */
export const MCP_SERVER_NAME = 'tarvik';
/** The newest first: it is offered to whoever asks for one that is not here. */
const PROTOCOL_VERSIONS = ['2025-06-18', '2025-03-26', '2024-11-05'];

const PARSE_ERROR = -32700;
const INVALID_REQUEST = -32600;
const METHOD_NOT_FOUND = -32601;
const INVALID_PARAMS = -32602;
export const INTERNAL_ERROR = -32603;

type Values = Record<string, unknown>;
export type Id = string | number;
type Message = { id?: unknown; method?: unknown; params?: unknown; result?: unknown; error?: unknown };
export type Answer = { jsonrpc: '2.0'; id: Id | null } & (
  { result: unknown } | { error: { code: number; message: string } }
);

type ToolContent = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: 'image/png' };
/** A tool that failed says so in words, for the agent to act on; it is no failure of the protocol. */
export type ToolResult = { content: ToolContent[]; isError?: true };

export const failure = (id: Id | null, code: number, message: string): Answer => ({
  jsonrpc: '2.0',
  id,
  error: { code, message },
});
export const success = (id: Id, result: unknown): Answer => ({ jsonrpc: '2.0', id, result });

export const isId = (id: unknown): id is Id => typeof id === 'string' || typeof id === 'number';
const isObject = (value: unknown): value is Values =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export function parseMessage(line: string): { message: Message } | { failure: Answer } {
  try {
    const message: unknown = JSON.parse(line);
    if (isObject(message)) return { message };
    return { failure: failure(null, INVALID_REQUEST, 'Expected one JSON-RPC message.') };
  } catch {
    return { failure: failure(null, PARSE_ERROR, 'Not JSON.') };
  }
}

/** Null where no answer is due. */
export async function handleMessage(
  message: Message,
  call: (tool: ToolName, args: Values) => Promise<ToolResult>,
  version: string,
): Promise<Answer | null> {
  const { id, method } = message;
  if (typeof method !== 'string') {
    const isRequest = isId(id) && !('result' in message) && !('error' in message);
    return isRequest ? failure(id, INVALID_REQUEST, 'No method.') : null;
  }
  if (!isId(id)) return null;
  const params = isObject(message.params) ? message.params : {};
  switch (method) {
    case 'initialize':
      return success(id, {
        protocolVersion: PROTOCOL_VERSIONS.find((known) => known === params['protocolVersion']) ?? PROTOCOL_VERSIONS[0],
        capabilities: { tools: { listChanged: false } },
        serverInfo: { name: MCP_SERVER_NAME, title: 'Tarvik', version },
        instructions: INSTRUCTIONS,
      });
    case 'ping':
      return success(id, {});
    case 'tools/list':
      return success(id, { tools: TOOLS });
    case 'tools/call':
      return callTool(id, params, call);
    default:
      return failure(id, METHOD_NOT_FOUND, `Method not found: ${method}`);
  }
}

async function callTool(
  id: Id,
  { name, arguments: given }: Values,
  call: (tool: ToolName, args: Values) => Promise<ToolResult>,
): Promise<Answer> {
  const tool = TOOLS.find((known) => known.name === name)?.name;
  if (tool === undefined) {
    const asked = typeof name === 'string' ? name : typeof name;
    return failure(id, INVALID_PARAMS, `Unknown tool: ${asked}`);
  }
  const args = given ?? {};
  if (!isObject(args)) return failure(id, INVALID_PARAMS, 'Tool arguments must be an object.');
  try {
    return success(id, await call(tool, args));
  } catch (error) {
    return success(id, toolText(messageOf(error), true));
  }
}

export function toolText(text: string, isError = false): ToolResult {
  // A text that was cut may end in half a character; an agent's service would refuse the whole conversation for it.
  return { content: [{ type: 'text', text: text.toWellFormed() }], ...(isError && { isError: true as const }) };
}

/** Between 0 and `max`; a number written as text counts as absent. */
export function numberArg(args: Values, key: string, fallback: number, max: number): number {
  const value = args[key];
  return typeof value === 'number' && Number.isFinite(value) ? Math.min(Math.max(value, 0), max) : fallback;
}

/** Without the blanks around it; undefined when nothing is left. */
export function stringArg(args: Values, key: string): string | undefined {
  const value = args[key];
  return (typeof value === 'string' && value.trim()) || undefined;
}

/** Cuts a stream of text into its lines; the last one waits for its end. */
export class Lines {
  #rest = '';

  /** What has come of a line that is not finished. */
  get rest(): string {
    return this.#rest;
  }

  take(text: string): string[] {
    // A picture is one line in many pieces: to look through all of it with each would take a second.
    if (!text.includes('\n')) {
      this.#rest += text;
      return [];
    }
    const lines = (this.#rest + text).split('\n');
    this.#rest = lines.pop()!;
    return lines;
  }
}
