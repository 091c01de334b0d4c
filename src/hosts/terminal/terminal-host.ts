/**
 * The program that runs every shell. The main process starts it on first use; its one argument counts how often
 * that has happened.
 */
import { serveMain } from '../main-process.ts';
import { MirrorPool } from './mirror-pool.ts';
import { ServedTerminals } from './served-terminals.ts';

const pool = new MirrorPool(new URL('./screen-mirror.js', import.meta.url));
const terminals = new ServedTerminals((message) => tellMain(message), Number(process.argv[2]) || 1, pool.make);
const tellMain = serveMain({
  message: (message) => void terminals.receive(message),
  line: (line) => terminals.connect(line),
  left: () => terminals.dispose(),
});
// Whoever ends all of Tarvik at once, as a log-out does, ends the main process too; the shells need this one until then.
for (const signal of ['SIGTERM', 'SIGHUP', 'SIGINT'] as const) process.on(signal, () => {});

// Every shell would end with this process.
process.on('uncaughtException', (error) => console.error('[pty host] went on after a failure:', error));
