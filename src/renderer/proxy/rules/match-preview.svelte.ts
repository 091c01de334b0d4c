import type { Flow } from '../../../shared/proxy.ts';
import type { Matches, Pattern } from './matches.ts';
import MatchesWorker from './matches.worker.ts?worker';

/** After that nobody follows what they type any more. */
const PATIENCE_MS = 400;

type Wanted = { pattern: Pattern; flows: readonly Flow[] };
type Found = { count: number; newest: Flow | null } | { error: string };

/** Which recorded requests a pattern means, while it is typed. */
export class MatchPreview {
  found = $state.raw<Found | null>(null);
  #worker: Worker | null = null;
  #wanted: Wanted | null = null;
  /** What the worker has before it. */
  #given: readonly Flow[] | null = null;
  #isBusy = false;

  look(pattern: Pattern, flows: readonly Flow[]): void {
    this.#wanted = { pattern, flows };
    if (!this.#isBusy) void this.#follow();
  }

  async #follow(): Promise<void> {
    this.#isBusy = true;
    for (let asked: Wanted | null = null; this.#wanted && this.#wanted !== asked;) {
      asked = this.#wanted;
      const found = await this.#ask(asked);
      if (this.#wanted?.pattern === asked.pattern) this.found = found;
    }
    this.#isBusy = false;
  }

  async #ask({ pattern, flows }: Wanted): Promise<Found> {
    // A busy machine may need a while to start it; that is no fault of the pattern.
    const worker = this.#worker ?? (await this.#open());
    return new Promise((resolve) => {
      const patience = setTimeout(() => {
        this.#end();
        resolve({ error: 'This expression takes too long on a recorded address' });
      }, PATIENCE_MS);
      worker.onmessage = ({ data }: MessageEvent<Matches>) => {
        clearTimeout(patience);
        resolve('error' in data ? data : { count: data.count, newest: flows[data.last] ?? null });
      };
      const news = flows === this.#given ? {} : { requests: flows.map(({ method, url }) => [method, url]) };
      this.#given = flows;
      worker.postMessage({ ...news, pattern });
    });
  }

  #open(): Promise<Worker> {
    const worker = (this.#worker = new MatchesWorker());
    return new Promise((resolve) => (worker.onmessage = () => resolve(worker)));
  }

  #end(): void {
    this.#worker?.terminate();
    this.#worker = this.#given = null;
  }

  close(): void {
    this.#wanted = null;
    this.#end();
  }
}
