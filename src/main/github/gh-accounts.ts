import { runToEnd } from '../../core/tasks/guarded.ts';
import { WEB_HOST } from './github-api.ts';
import { objectIn, textIn } from './reply.ts';

type GhAccount = { login: string; token: string };

const LIMIT_MS = 10_000;
const KEPT_MS = 5 * 60_000;

/** Who is signed in to GitHub's own command-line client. */
export class GhAccounts {
  #asked = -Infinity;
  #accounts: Promise<GhAccount[]> = Promise.resolve([]);

  /** Asked for once in five minutes, however many want to know. */
  list(): Promise<GhAccount[]> {
    if (performance.now() - this.#asked >= KEPT_MS) {
      this.#asked = performance.now();
      this.#accounts = read();
    }
    return this.#accounts;
  }
}

async function read(): Promise<GhAccount[]> {
  const logins = loginsIn(await gh('auth', 'status', '--json', 'hosts', '--hostname', WEB_HOST));
  // Older ones know of one account, and do not name it.
  const questions =
    logins.length > 0 ? logins.map((login) => ({ login, of: ['--user', login] })) : [{ login: '', of: [] }];
  const accounts = await Promise.all(
    questions.map(async ({ login, of }) => {
      const token = (await gh('auth', 'token', '--hostname', WEB_HOST, ...of)).trim();
      return { login, token };
    }),
  );
  return accounts.filter(({ token }) => /^\S+$/.test(token));
}

/** The one in use first. */
function loginsIn(printed: string): string[] {
  let found: unknown;
  try {
    found = JSON.parse(printed);
  } catch {
    return [];
  }
  const listed = objectIn(objectIn(found)['hosts'])[WEB_HOST];
  const entries = (Array.isArray(listed) ? listed.map(objectIn) : []).filter(({ state }) => state === 'success');
  const inOrder = entries.toSorted((one, other) => Number(other['active'] === true) - Number(one['active'] === true));
  return [...new Set(inOrder.flatMap(({ login }) => textIn(login) ?? []))];
}

/** What it printed; nothing when it is not there, or refuses. */
async function gh(...args: string[]): Promise<string> {
  const env = { ...process.env, GH_PROMPT_DISABLED: '1', GH_NO_UPDATE_NOTIFIER: '1' };
  const { code, stdout } = await runToEnd('gh', args, { limit: LIMIT_MS, env });
  return code === 0 ? String(stdout) : '';
}
