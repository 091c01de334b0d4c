/** Reads a HAR file beside the engine: hundreds of megabytes of it would hold up every app for seconds. */
import { readFileSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import { fromHar } from './har.ts';

/** So much at once does not hold up whoever takes it either. */
const BATCH = 8;

const entries = fromHar(readFileSync(workerData, 'utf8'));
for (let at = 0; at < entries.length; at += BATCH) parentPort!.postMessage(entries.slice(at, at + BATCH));
