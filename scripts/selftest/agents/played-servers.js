/**
 * The MCP servers of the played Claude Code: those in its settings, where `claude mcp add` writes them. Each connects at
 * once and has two tools, unless its entry says something else in `play`:
 *
 *     { "takes": 800 }                   connects after so many milliseconds; `"hangs": true` never
 *     { "fails": "spawn x ENOENT" }      does not start, and says so
 *     { "signIn": true }                 wants somebody to sign in: on a page of this machine, which comes back here
 *     { "tools": [{ "name": "look" }] }  has these tools; `"scope": "project"` is where it is set up
 *
 * Which are off in a folder stands in the same settings, as the real one has it, and who signed in beside them.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { homedir } from 'node:os';
import { join } from 'node:path';

const TOOLS = [
  { name: 'look_up', description: 'Looks something up.', annotations: { readOnlyHint: true } },
  { name: 'remove', description: 'Removes it for good.', annotations: { destructiveHint: true } },
];

const readJson = (file) => (existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {});

export class PlayedServers {
  #settings = join(process.env.CLAUDE_CONFIG_DIR || homedir(), '.claude.json');
  #signedIn;
  /** When each began to connect. */
  #begun = new Map();
  #started = Date.now();
  /** Settles when the last one that somebody asked for has connected. */
  connecting = Promise.resolve();

  constructor(home) {
    this.#signedIn = join(home, 'signed-in.json');
  }

  #change(change) {
    const settings = readJson(this.#settings);
    const folder = ((settings.projects ??= {})[process.cwd()] ??= {});
    change((folder.disabledMcpServers ??= []), folder);
    writeFileSync(this.#settings, JSON.stringify(settings, null, 2));
  }

  #find(name) {
    const { play = {} } = readJson(this.#settings).mcpServers?.[name] ?? {};
    return play;
  }

  status() {
    const { mcpServers = {}, projects = {} } = readJson(this.#settings);
    const off = projects[process.cwd()]?.disabledMcpServers ?? [];
    return Object.entries(mcpServers).map(([name, { play = {} }]) => {
      const { scope = 'user', fails, hangs, signIn, takes = 0, tools = TOOLS } = play;
      const isComing = hangs || Date.now() - (this.#begun.get(name) ?? this.#started) < takes;
      const isClosed = signIn && !readJson(this.#signedIn)[name];
      if (off.includes(name)) return { name, scope, status: 'disabled' };
      if (isComing) return { name, scope, status: 'pending' };
      if (fails) return { name, scope, status: 'failed', error: fails };
      return isClosed ? { name, scope, status: 'needs-auth' } : { name, scope, status: 'connected', tools };
    });
  }

  async toggle(name, enabled) {
    this.#change((off, folder) => {
      folder.disabledMcpServers = [...off.filter((other) => other !== name), ...(enabled ? [] : [name])];
    });
    if (enabled) await this.reconnect(name);
  }

  /** As the real one, it answers when it has connected. */
  async reconnect(name) {
    const { fails, hangs, takes = 0 } = this.#find(name);
    this.#begun.set(name, Date.now());
    this.connecting = new Promise((connected) => hangs || setTimeout(connected, takes));
    await this.connecting;
    if (fails) throw new Error(`${fails}\n    at connect (client.js:1:1)`);
  }

  /** Answers where somebody signs in; the browser then comes back to this process. */
  authenticate(name) {
    const { authUrl } = this.#find(name);
    if (authUrl) return { authUrl, callbackExpected: true };
    const server = createServer((request, response) => {
      const isBack = request.url === '/callback';
      if (isBack) writeFileSync(this.#signedIn, JSON.stringify({ ...readJson(this.#signedIn), [name]: true }));
      response.setHeader('content-type', 'text/html');
      response.end(isBack ? 'You can close this page.' : `<a href="/callback">Sign in to ${name}</a>`);
    });
    return new Promise((resolve) => {
      server.listen(0, '127.0.0.1', () =>
        resolve({ authUrl: `http://127.0.0.1:${server.address().port}/authorize`, callbackExpected: true }),
      );
    });
  }
}
