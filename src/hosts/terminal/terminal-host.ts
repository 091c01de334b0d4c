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
});

// Every shell would end with this process.
process.on('uncaughtException', (error) => console.error('[pty host] went on after a failure:', error));
