/** How long an end may take that has no limit of its own (ms). */
const LIMIT = 5_000;

/** How one thing ends; given to `own`, so that another ends after it. */
export interface Ending {
  what: string;
  end: () => unknown;
  limit: number;
  after: readonly Ending[];
  ended?: Promise<void>;
}

/** Everything that must be let go before the program ends. Who builds a service says here how it ends. */
export class Endings {
  #owned: Ending[] = [];

  /**
   * @param limit how long (ms) the program waits for it at most, once it has begun to end
   * @param after what must have ended before
   */
  own(what: string, end: () => unknown, limit = LIMIT, after: readonly Ending[] = []): Ending {
    const ending = { what, end, limit, after };
    this.#owned.push(ending);
    return ending;
  }

  /**
   * Begins with the newest, for it may need the older ones to end well, and waits for all of them together. Never
   * rejects: one that fails does not keep the next from its turn.
   */
  async endAll(): Promise<void> {
    await Promise.all(this.#owned.toReversed().map(endOnce));
  }
}

function endOnce(ending: Ending): Promise<void> {
  const { after } = ending;
  return (ending.ended ??=
    after.length > 0 ? Promise.all(after.map(endOnce)).then(() => endInTime(ending)) : endInTime(ending));
}

async function endInTime({ what, end, limit }: Ending): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<void>((resolve) => (timer = setTimeout(resolve, limit)));
  const ended = (async () => end())().catch((error) => console.error(`Tarvik could not stop ${what}:`, error));
  await Promise.race([ended, late]);
  clearTimeout(timer);
}
