/** Reads and writes HAR files beside the engine: hundreds of megabytes of them would hold up every app for seconds. */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import type { KeptFlow } from './flow-store.ts';
import { fromHar } from './har.ts';
import { type HarJob, writeHar } from './har-file.ts';

/** So much at once does not hold up whoever takes it either. */
const BATCH = 8;

const port = parentPort!;
const { path, version } = workerData as HarJob;

/** One at a time, each asked for when the one before is written. */
async function* handed(): AsyncGenerator<KeptFlow> {
  for (;;) {
    const answer = once(port, 'message');
    port.postMessage(null);
    const [flow] = (await answer) as [KeptFlow | null];
    if (flow === null) return;
    yield flow;
  }
}

if (version === undefined) {
  const entries = fromHar(readFileSync(path, 'utf8'));
  for (let at = 0; at < entries.length; at += BATCH) port.postMessage(entries.slice(at, at + BATCH));
} else {
  port.postMessage(await writeHar(path, version, handed()));
}
