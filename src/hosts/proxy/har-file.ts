import { open, rename, rm } from 'node:fs/promises';
import { Worker } from 'node:worker_threads';
import type { ImportEntry } from '../../shared/proxy-engine.ts';
import { type KeptFlow, readable } from './flow-store.ts';
import { harEntry } from './har.ts';

/** Flows come one after the other: all of them together may be larger than the memory. Answers how many there are. */
export type WritesHar = (path: string, version: string, flows: AsyncIterable<KeptFlow>) => Promise<number>;

const unfinished = (path: string) => `${path}.part`;

export const writeHar: WritesHar = async (path, version, flows) => {
  // One that is there already would keep the rights that it has.
  await rm(unfinished(path), { force: true });
  // Full of tokens: for nobody else on this machine.
  const file = await open(unfinished(path), 'wx', 0o600);
  let count = 0;
  try {
    const creator = JSON.stringify({ name: 'Tarvik Proxy', version });
    await file.write(`{\n\t"log": {\n\t\t"version": "1.2",\n\t\t"creator": ${creator},\n\t\t"entries": [`);
    for await (const flow of flows) {
      const entry = harEntry(await readable(flow));
      if (entry === null) continue;
      const lines = JSON.stringify(entry, null, '\t').replaceAll('\n', '\n\t\t\t');
      await file.write(`${count++ === 0 ? '' : ','}\n\t\t\t${lines}`);
    }
    await file.write(`${count === 0 ? '' : '\n\t\t'}]\n\t}\n}`);
    await file.close();
    await rename(unfinished(path), path);
    return count;
  } catch (error) {
    await file.close().catch(() => {});
    await rm(unfinished(path), { force: true });
    throw error;
  }
};

/** What a worker of ours has to do with a file. */
export type HarJob = { path: string; version?: string };

/** Lies beside the built engine. */
const WORKER = new URL('./har-worker.js', import.meta.url);
const begin = (job: HarJob) => new Worker(WORKER, { workerData: job });

/** The same beside the engine: to unpack and write one long body would hold up every app for a second. */
export const writeHarAside: WritesHar = async (path, version, flows) => {
  const worker = begin({ path, version });
  const left = flows[Symbol.asyncIterator]();
  try {
    return await new Promise((resolve, reject) => {
      const hand = async () => {
        const { value, done } = await left.next();
        worker.postMessage(done ? null : value);
      };
      worker
        .on('message', (count: number | null) => (count === null ? void hand().catch(reject) : resolve(count)))
        .once('error', reject)
        .once('exit', () => reject(new Error('The file could not be written to its end.')));
    });
  } catch (error) {
    await worker.terminate();
    await rm(unfinished(path), { force: true });
    throw error;
  }
};

/** Hands over the requests of a file in small parts. Rejects for a file that is none. */
export function readHar(path: string, take: (entries: ImportEntry[]) => void): Promise<void> {
  return new Promise((resolve, reject) => {
    begin({ path })
      .on('message', take)
      .once('error', reject)
      .once('exit', () => resolve());
  });
}
