/** How long an end may take that has no limit of its own (ms). */
const LIMIT = 5_000;

interface Ending {
  what: string;
  end: () => unknown;
  limit: number;
}

/** Everything that must be let go before the program ends. Who builds a service says here how it ends. */
export class Endings {
  #owned: Ending[] = [];
  #ended: Promise<unknown> | null = null;

  /** @param limit how long (ms) the program waits for it at most */
  own(what: string, end: () => unknown, limit = LIMIT): void {
    this.#owned.push({ what, end, limit });
  }

  /**
   * Begins with the newest, for it may need the older ones to end well, and waits for all of them together. Never
   * rejects: one that fails does not keep the next from its turn.
   */
  async endAll(): Promise<void> {
    this.#ended ??= Promise.all(this.#owned.toReversed().map(endInTime));
    await this.#ended;
  }
}

async function endInTime({ what, end, limit }: Ending): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<void>((resolve) => (timer = setTimeout(resolve, limit)));
  const ended = (async () => end())().catch((error) => console.error(`Tarvik could not stop ${what}:`, error));
  await Promise.race([ended, late]);
  clearTimeout(timer);
}
