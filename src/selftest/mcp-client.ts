/** An agent's end of the relay: one JSON message a line, both ways. */
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { LaunchSpec } from '../shared/agent-sessions.ts';

const LIMIT_MS = 30_000;

interface Reply {
  id?: unknown;
  result?: Record<string, unknown>;
  error?: unknown;
}
interface Waiting {
  resolve(reply: Reply): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

export function mcpClient({ command, args }: LaunchSpec, cwd: string) {
  const waiting = new Map<number, Waiting>();
  let next = 1;
  let gone: Error | null = null;
  const relay = spawn(command, args, { cwd, stdio: ['pipe', 'pipe', 'ignore'] });

  const take = (id: number) => {
    const request = waiting.get(id);
    clearTimeout(request?.timer);
    waiting.delete(id);
    return request;
  };
  const end = (message: string) => {
    gone ??= new Error(`Tarvik's MCP server ${message}`);
    for (const id of [...waiting.keys()]) take(id)!.reject(gone);
  };
  relay.on('error', ({ message }) => end(`would not start: ${message}`));
  relay.on('exit', (code) => end(`ended (${code})`));
  relay.stdin.on('error', ({ message }) => end(`stopped reading: ${message}`));
  createInterface({ input: relay.stdout }).on('line', (line) => {
    try {
      const reply: Reply = JSON.parse(line);
      if (typeof reply.id === 'number') take(reply.id)?.resolve(reply);
    } catch {
      // Not one of ours: whoever waits goes on waiting.
    }
  });

  const send = (message: object) => {
    if (!gone) relay.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  };
  return {
    request(method: string, params: object): Promise<Reply> {
      if (gone) return Promise.reject(gone);
      const id = next++;
      return new Promise((resolve, reject) => {
        const timer = setTimeout(() => take(id)!.reject(new Error(`${method} got no answer`)), LIMIT_MS);
        waiting.set(id, { resolve, reject, timer });
        send({ id, method, params });
      });
    },
    notify: (method: string) => send({ method }),
    close: () => void relay.kill(),
  };
}
