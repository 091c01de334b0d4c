import { pathToFileURL } from 'node:url';
import type { LanguageEvent } from '../../shared/language.ts';
import { findProgram } from '../workspace/programs.ts';
import type { LanguageCore } from './contract.ts';
import { KNOWN_SERVERS } from './known-servers.ts';
import type { LanguageServer } from './language-server.ts';

/** By server: the programs that somebody chose. */
const chosen = new Map<string, { program: string; args: string[] }>();
/** By folder and server: one serves all its languages. */
const servers = new Map<string, LanguageServer>();
let told: LanguageEvent[] = [];
let wake = () => {};

const knownFor = (languageId: string) => KNOWN_SERVERS.find(({ languages }) => languages.includes(languageId));
const keyOf = (root: string, server: string) => `${root}\0${server}`;

function serverOf(root: string, languageId: string): LanguageServer | undefined {
  const known = knownFor(languageId);
  return known && servers.get(keyOf(root, known.name));
}

async function commandOf(languageId: string) {
  const known = knownFor(languageId);
  if (!known) return null;
  const own = chosen.get(known.name);
  // Looked for each time: it may be installed at this moment.
  const program = own?.program ?? (await findProgram(known.program));
  return program && { name: known.name, program, args: own?.args ?? known.args };
}

function tell(event: LanguageEvent): void {
  told.push(event);
  wake();
}

export const language: LanguageCore = {
  lspUriFor: (path) => pathToFileURL(path).href,
  lspSetProgram(server, program, args) {
    if (!KNOWN_SERVERS.some(({ name }) => name === server)) throw new Error(`There is no server "${server}".`);
    chosen.set(server, { program, args });
  },
  lspInstalled: async (languageId) => (await commandOf(languageId)) !== null,
  async lspEnsure(root, languageId) {
    const known = knownFor(languageId);
    if (!known) return { languageId, state: 'unsupported' };
    const { name, install } = known;
    const command = await commandOf(languageId);
    const key = keyOf(root, name);
    // The program starts without it: most days nobody asks.
    const program = await import('./language-server.ts');
    let server = servers.get(key);
    if (!server || server.isOver) {
      if (!command) return { languageId, state: 'missing', name, ...(install && { install }) };
      server = new program.LanguageServer(root, command, tell);
      servers.set(key, server);
    }
    return { languageId, ...(await server.started) };
  },
  lspDidOpen: async (root, languageId, uri, version, text) =>
    (await serverOf(root, languageId)?.open(languageId, uri, version, text)) ?? false,
  lspDidChange: async (root, languageId, uri, version, changes) =>
    (await serverOf(root, languageId)?.change(uri, version, changes)) ?? false,
  lspDidSave: async (root, languageId, uri) => (await serverOf(root, languageId)?.save(uri)) ?? false,
  lspDidClose: async (root, languageId, uri) => (await serverOf(root, languageId)?.close(uri)) ?? false,
  async lspRequest(root, languageId, method, params) {
    const server = serverOf(root, languageId);
    if (!server) throw new Error(`No server runs for ${languageId}.`);
    return server.request(method, params);
  },
  async lspNext(ms) {
    if (told.length === 0) {
      let timer: NodeJS.Timeout | undefined;
      await new Promise<void>((resolve) => {
        wake = resolve;
        timer = setTimeout(resolve, ms);
      });
      clearTimeout(timer);
    }
    const events = told;
    told = [];
    return events.length > 0 ? events : null;
  },
  async lspStopAll() {
    const running = [...servers.values()];
    servers.clear();
    await Promise.all(running.map((server) => server.stop()));
  },
};
