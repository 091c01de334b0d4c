/** Reads a month of conversations beside the main process, which must not stand still for it. */
import { parentPort, workerData } from 'node:worker_threads';
import { UsageReader } from './usage-reader.ts';

const reader = new UsageReader(workerData);
parentPort!.on('message', () => parentPort!.postMessage(reader.read()));
