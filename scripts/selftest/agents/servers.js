/** `claude mcp add`, `codex mcp remove` and the like: they keep the servers where the real programs do. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

const read = (file, otherwise) => (existsSync(file) ? readFileSync(file, 'utf8') : otherwise);

export function manageClaudeServers(args) {
  const file = join(process.env.CLAUDE_CONFIG_DIR || homedir(), '.claude.json');
  const settings = JSON.parse(read(file, '{}'));
  const servers = (settings.mcpServers ??= {});
  manage(args, {
    has: (name) => name in servers,
    add: (name, [command, ...args]) => (servers[name] = { type: 'stdio', command, args, env: {} }),
    remove: (name) => delete servers[name],
  });
  writeFileSync(file, JSON.stringify(settings, null, 2));
}

export function manageCodexServers(args, home) {
  const file = join(home, 'config.toml');
  let tables = read(file, '').split(/^(?=\[)/m);
  const isOf = (name) => (table) => table.startsWith(`[mcp_servers.${name}]`);
  const { stringify } = JSON;
  manage(args, {
    has: (name) => tables.some(isOf(name)),
    add: (name, [command, ...args]) =>
      tables.push(
        `[mcp_servers.${name}]\ncommand = ${stringify(command)}\nargs = [${args.map((arg) => stringify(arg)).join(', ')}]\n`,
      ),
    remove: (name) => (tables = tables.filter((table) => !isOf(name)(table))),
  });
  writeFileSync(file, tables.join(''));
}

function manage([, verb, name, ...rest], servers) {
  if (verb === 'add') {
    if (servers.has(name)) return refuse(`MCP server ${name} already exists`);
    servers.add(name, rest.slice(rest.indexOf('--') + 1));
  } else if (verb === 'remove') {
    if (!servers.has(name)) return refuse(`No MCP server found with name: ${name}`);
    servers.remove(name);
  } else return refuse(`error: unknown command '${verb}'`);
  console.log(`${verb === 'add' ? 'Added' : 'Removed'} MCP server ${name}`);
}

function refuse(why) {
  console.error(why);
  process.exitCode = 1;
}
