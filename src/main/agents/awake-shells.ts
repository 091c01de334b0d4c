const CHECK_MS = 20_000;
const MAX_SHELLS = 500;
const MAX_ID_LENGTH = 100;

/** Keeps the machine awake while an agent works in one of the shells that the developer chose. */
export class AwakeShells {
  #ids: readonly string[] = [];
  #watch: NodeJS.Timeout | null = null;
  #checking = false;

  constructor(
    private working: (ids: readonly string[]) => Promise<boolean>,
    private machine: { hold(on: boolean): void },
  ) {}

  get watched(): readonly string[] {
    return this.#ids;
  }

  set(ids: unknown): void {
    const isId = (id: unknown) => typeof id === 'string' && id !== '' && id.length < MAX_ID_LENGTH;
    this.#ids = [...new Set(Array.isArray(ids) ? ids.filter(isId) : [])].slice(0, MAX_SHELLS);
    if (this.#ids.length) {
      this.#watch ??= setInterval(() => void this.#check(), CHECK_MS).unref();
    } else if (this.#watch) {
      clearInterval(this.#watch);
      this.#watch = null;
      this.machine.hold(false);
    }
  }

  async #check(): Promise<void> {
    if (this.#checking) return;
    this.#checking = true;
    const watch = this.#watch;
    const works = await this.working(this.#ids).catch(() => false);
    this.#checking = false;
    // It may have been stopped, and even begun again, in the meantime.
    if (watch === this.#watch) this.machine.hold(works);
  }
}
