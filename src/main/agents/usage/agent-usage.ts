import { Worker } from 'node:worker_threads';
import type { UsageSummary } from '../../../shared/agent-usage.ts';
import { agentHomes } from '../agent-files.ts';

/** What the agents used, read by a thread that remembers what it has read. */
export class AgentUsage {
  #worker: Worker | null = null;
  #reading: Promise<UsageSummary> | null = null;

  constructor(private script: string) {}

  /** One read at a time: whoever asks meanwhile gets its answer. */
  read(): Promise<UsageSummary> {
    return (this.#reading ??= this.#ask().finally(() => (this.#reading = null)));
  }

  #ask(): Promise<UsageSummary> {
    const worker = (this.#worker ??= new Worker(this.script, { workerData: agentHomes() }));
    return new Promise((resolve, reject) => {
      const failed = (error: unknown) => {
        this.#worker = null;
        reject(error instanceof Error ? error : new Error('The reading of usage has ended.'));
      };
      worker.removeAllListeners();
      worker.once('message', resolve).once('error', failed).once('exit', failed);
      worker.postMessage('read');
    });
  }

  async stop(): Promise<void> {
    await this.#worker?.terminate();
  }
}
