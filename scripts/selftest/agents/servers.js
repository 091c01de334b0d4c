/** `claude mcp add` and `claude mcp remove`: keeps the servers where the real one does. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

export function manageServers([, command, name, ...rest]) {
  const file = join(process.env.CLAUDE_CONFIG_DIR || homedir(), '.claude.json');
  const settings = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
  const servers = (settings.mcpServers ??= {});
  if (command === 'add') {
    if (servers[name]) return refuse(`MCP server ${name} already exists in user config`);
    const [program, ...args] = rest.slice(rest.indexOf('--') + 1);
    servers[name] = { type: 'stdio', command: program, args, env: {} };
  } else if (command === 'remove') {
    if (!servers[name]) return refuse(`No MCP server found with name: ${name}`);
    delete servers[name];
  } else return refuse(`error: unknown command '${command}'`);
  writeFileSync(file, JSON.stringify(settings, null, 2));
  console.log(`${command === 'add' ? 'Added' : 'Removed'} MCP server ${name} in user config`);
}

function refuse(why) {
  console.error(why);
  process.exitCode = 1;
}
