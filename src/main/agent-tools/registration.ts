/** Whether the agents know Tarvik's tools. Their files are only read; their own programs change them. */
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { runToEnd } from '../../core/tasks/guarded.ts';
import { findProgram } from '../../core/workspace/programs.ts';
import { type Agent, agentById, AGENTS } from '../../shared/agents.ts';
import type { AgentToolsStatus, LaunchSpec } from '../../shared/agent-sessions.ts';
import { isRecord } from '../../shared/is-record.ts';
import { MCP_SERVER_NAME } from '../../shared/mcp/protocol.ts';
import type { Outcome } from '../../shared/outcome.ts';

const LIMIT_MS = 30_000;

/** Where an agent keeps its settings, and what its program takes. */
interface Registry {
  read(env: NodeJS.ProcessEnv, home: string): Promise<LaunchSpec | null>;
  scope: string[];
}

const registries: Record<string, Registry> = {
  claude: {
    scope: ['--scope', 'user'],
    async read(env, home) {
      const settings: unknown = JSON.parse(
        await readFile(join(env['CLAUDE_CONFIG_DIR'] || home, '.claude.json'), 'utf8'),
      );
      const servers = isRecord(settings) ? settings['mcpServers'] : null;
      const entry = isRecord(servers) ? servers[MCP_SERVER_NAME] : null;
      if (!isRecord(entry) || typeof entry['command'] !== 'string') return null;
      return { command: entry['command'], args: Array.isArray(entry['args']) ? entry['args'].map(String) : [] };
    },
  },
  codex: {
    scope: [],
    read: async (env, home) =>
      codexEntry(await readFile(join(env['CODEX_HOME'] || join(home, '.codex'), 'config.toml'), 'utf8')),
  },
};

const HEADER = new RegExp(
  `^\\s*\\[\\s*mcp_servers\\s*\\.\\s*(?:${MCP_SERVER_NAME}|"${MCP_SERVER_NAME}")\\s*\\]\\s*(?:#.*)?$`,
);
const STRING = /"((?:[^"\\]|\\.)*)"/g;

/** The table of our server in Codex's settings. */
function codexEntry(toml: string): LaunchSpec | null {
  const lines = toml.split(/\r?\n/);
  const start = lines.findIndex((line) => HEADER.test(line));
  if (start < 0) return null;
  const rest = lines.slice(start + 1);
  const end = rest.findIndex((line) => line.trimStart().startsWith('['));
  const table = (end < 0 ? rest : rest.slice(0, end)).join('\n');
  const command = /^\s*command\s*=\s*"((?:[^"\\]|\\.)*)"/m.exec(table)?.[1];
  if (command === undefined) return null;
  const list = /^\s*args\s*=\s*\[((?:\s*"(?:[^"\\]|\\.)*"\s*,?\s*)*)\]/m.exec(table)?.[1] ?? '';
  return { command: unescaped(command), args: [...list.matchAll(STRING)].map(([, text]) => unescaped(text!)) };
}

const unescaped = (text: string) =>
  text.replace(/\\(["\\nt])/g, (_, sign: string) => ({ n: '\n', t: '\t' })[sign] ?? sign);

export class AgentRegistration {
  constructor(
    private launch: LaunchSpec,
    private env: NodeJS.ProcessEnv = process.env,
    private home = homedir(),
  ) {}

  status(): Promise<AgentToolsStatus[]> {
    return Promise.all(
      AGENTS.map(async (agent) => {
        const [entry, program] = await Promise.all([this.#entryOf(agent), this.#programOf(agent)]);
        const known = entry && (this.#isCurrent(entry) ? 'connected' : 'outdated');
        return { agentId: agent.id, name: agent.name, state: known ?? (program ? 'off' : 'unavailable') };
      }),
    );
  }

  async set(agentId: string, on: boolean): Promise<Outcome> {
    const agent = agentById(agentId);
    if (!agent) return { ok: false, error: 'Tarvik cannot set up that agent.' };
    const program = await this.#programOf(agent);
    if (!program) return { ok: false, error: `${agent.name} is not installed.` };
    const { scope } = registries[agent.id]!;
    if (await this.#entryOf(agent)) {
      const removed = await this.#run(program, ['mcp', 'remove', MCP_SERVER_NAME, ...scope]);
      if (!removed.ok) return { ok: false, error: removed.output || `${agent.name} would not remove the old entry.` };
    }
    if (!on) return { ok: true };
    const { command, args } = this.launch;
    const added = await this.#run(program, ['mcp', 'add', MCP_SERVER_NAME, ...scope, '--', command, ...args]);
    if (!added.ok) return { ok: false, error: added.output || `${agent.name} would not add Tarvik.` };
    // Else the switch would stay where it was without a word.
    return (await this.#entryOf(agent)) ? { ok: true } : { ok: false, error: `${agent.name} did not add Tarvik.` };
  }

  #programOf({ command }: Agent): Promise<string | null> {
    return findProgram(command, this.env['PATH']);
  }

  /** Settings that cannot be read hold no entry. */
  #entryOf({ id }: Agent): Promise<LaunchSpec | null> {
    return registries[id]!.read(this.env, this.home).catch(() => null);
  }

  #isCurrent(entry: LaunchSpec): boolean {
    return JSON.stringify([entry.command, entry.args]) === JSON.stringify([this.launch.command, this.launch.args]);
  }

  async #run(program: string, args: string[]): Promise<{ ok: boolean; output: string }> {
    const { code, stdout, stderr } = await runToEnd(program, args, { env: this.env, limit: LIMIT_MS });
    return { ok: code === 0, output: `${stdout}${stderr}`.trim() };
  }
}
