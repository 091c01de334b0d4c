import type { Socket } from 'node:net';
import { isRecord } from '../../shared/is-record.ts';
import { parseMessage, type ToolResult, toolText } from '../../shared/mcp/protocol.ts';
import type { ToolName } from '../../shared/mcp/tools.ts';
import type { AgentPlace, McpCaller } from './mcp-bridge.ts';

/** A window that does not say by then how near it is (ms) hangs. */
const PATIENCE = 2_000;
/** What is nearer to no other window may well belong to one that hangs, and waits for it. */
const UNKNOWN = 0.5;

export const NEARNESS = 'tarvik/nearness';
const HELLO = 'window';

/** What a window says first to the one that agents reach. */
export const HELLO_LINE = `${JSON.stringify({ tarvik: HELLO })}\n`;
export const isHello = (message: unknown) => isRecord(message) && message['tarvik'] === HELLO;

/** Another window on this profile, at the end of the line that it has opened: it is asked like by an agent's relay. */
export class OtherWindow {
  #asked = new Map<unknown, (result: unknown) => void>();
  #last = 0;
  /** It is not waited for again until it says something. */
  #hangs = false;

  constructor(private line: Socket) {
    line.once('close', () => this.#asked.forEach((answer) => answer(null)));
  }

  hear(line: string): void {
    this.#hangs = false;
    const parsed = parseMessage(line);
    if ('message' in parsed) this.#asked.get(parsed.message.id)?.(parsed.message.result);
  }

  async nearness(agent: AgentPlace): Promise<number> {
    const answer = this.#ask(NEARNESS, agent);
    if (this.#hangs) return UNKNOWN;
    const late = AbortSignal.timeout(PATIENCE);
    const silence = new Promise<'late'>((resolve) => late.addEventListener('abort', () => resolve('late')));
    const nearness = await Promise.race([answer, silence]);
    this.#hangs = nearness === 'late';
    if (this.#hangs) return UNKNOWN;
    return typeof nearness === 'number' ? nearness : 0;
  }

  async call(name: ToolName, args: Record<string, unknown>, { cwd, gone }: McpCaller): Promise<ToolResult> {
    this.#say({ tarvik: 'mcp', cwd });
    const result = await this.#ask('tools/call', { name, arguments: args }, gone);
    return isRecord(result) ? (result as ToolResult) : toolText('Tarvik closed before answering.', true);
  }

  async #ask(method: string, params: object, gone?: AbortSignal): Promise<unknown> {
    if (this.line.destroyed) return null;
    const id = ++this.#last;
    const takeBack = () => this.#say({ method: 'notifications/cancelled', params: { requestId: id } });
    const answered = new Promise((resolve) => this.#asked.set(id, resolve));
    this.#say({ id, method, params });
    if (gone?.aborted) takeBack();
    gone?.addEventListener('abort', takeBack);
    return answered.finally(() => {
      this.#asked.delete(id);
      gone?.removeEventListener('abort', takeBack);
    });
  }

  #say(message: object): void {
    if (!this.line.destroyed) this.line.write(`${JSON.stringify(message)}\n`);
  }
}
