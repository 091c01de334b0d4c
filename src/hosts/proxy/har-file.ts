import { open, rename, rm } from 'node:fs/promises';
import { Worker } from 'node:worker_threads';
import type { FlowDetailRow, ImportEntry } from '../../shared/proxy-engine.ts';
import { harEntry } from './har.ts';

/** Writes one request after the other: all of them together may be larger than the memory. Answers how many there are. */
export async function writeHar(path: string, version: string, details: AsyncIterable<FlowDetailRow>): Promise<number> {
  const unfinished = `${path}.part`;
  // One that is there already would keep the rights that it has.
  await rm(unfinished, { force: true });
  // Full of tokens: for nobody else on this machine.
  const file = await open(unfinished, 'wx', 0o600);
  let count = 0;
  try {
    const creator = JSON.stringify({ name: 'Tarvik Proxy', version });
    await file.write(`{\n\t"log": {\n\t\t"version": "1.2",\n\t\t"creator": ${creator},\n\t\t"entries": [`);
    for await (const detail of details) {
      const entry = harEntry(detail);
      if (entry === null) continue;
      const lines = JSON.stringify(entry, null, '\t').replaceAll('\n', '\n\t\t\t');
      await file.write(`${count++ === 0 ? '' : ','}\n\t\t\t${lines}`);
    }
    await file.write(`${count === 0 ? '' : '\n\t\t'}]\n\t}\n}`);
    await file.close();
    await rename(unfinished, path);
    return count;
  } catch (error) {
    await file.close().catch(() => {});
    await rm(unfinished, { force: true });
    throw error;
  }
}

/** Hands over the requests of a file in small parts. Rejects for a file that is none. */
export function readHar(script: URL, path: string, take: (entries: ImportEntry[]) => void): Promise<void> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(script, { workerData: path });
    worker
      .on('message', take)
      .once('error', reject)
      .once('exit', () => resolve());
  });
}
