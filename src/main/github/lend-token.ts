import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { ANSWER_ONLY_VERIFIED } from '../../core/git/unverified.ts';
import { configVariables } from '../../shared/git-config.ts';
import { WEB, WEB_HOST } from './github-api.ts';

/**
 * The key stays in a variable: everybody on the machine sees the arguments of programs. What a hook has left running may
 * ask once nobody lends the token any more: git says then what it lacks.
 */
const ASK = `
const [port, key] = process.env.TARVIK_CREDENTIALS.split(' ');
const lender = require('node:net').connect(port, '127.0.0.1');
lender.pipe(process.stdout);
lender.on('error', () => {});
lender.write(key);
`;
const HELPER = `!f() {
test "$1" = get || exit 0
${ANSWER_ONLY_VERIFIED}
NODE_OPTIONS= "$TARVIK_NODE" -e "${ASK}"
}
f`;

/**
 * Lets git reach GitHub with a token for as long as `job` takes. Hooks, and whatever else a repository has git start, get
 * git's environment, and may write it down or send it away: so the token is not in it. git's helper fetches it here, as
 * others do from a keyring, for git itself and for those who ask git for it, as its extension for large files does.
 */
export async function lendToken<T>(token: string, job: (env: Record<string, string>) => Promise<T>): Promise<T> {
  const key = randomUUID();
  const server = createServer((asker) => {
    let said = '';
    asker.on('error', () => {});
    asker.on('data', (part) => {
      said += String(part);
      // Whoever came while git was at work, and asks once it is done, would wait for ever.
      if (!server.listening || !key.startsWith(said)) asker.destroy();
      else if (said === key) asker.end(`username=x-access-token\npassword=${token}\n`);
    });
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const helper = `credential.${WEB}.helper`;
  const instead = `url.${WEB}/.insteadOf`;
  try {
    return await job({
      TARVIK_NODE: process.execPath,
      TARVIK_CREDENTIALS: `${(server.address() as AddressInfo).port} ${key}`,
      ...configVariables([
        // Whatever else would answer for this host is passed over.
        [helper, ''],
        [helper, HELPER],
        [instead, `git@${WEB_HOST}:`],
        [instead, `ssh://git@${WEB_HOST}/`],
      ]),
    });
  } finally {
    server.close();
  }
}
