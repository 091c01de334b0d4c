/** A newer build: offered, on its way, or ready to be used. */
import type { UpdateCheck, UpdateState } from '../../shared/updates.ts';
import type { Saving } from '../editor/saving.svelte.ts';
import type { Notice } from '../frame/notice.svelte.ts';

export class Updates {
  state = $state.raw<UpdateState>({ kind: 'idle' });
  /** The version whose offer was put off. */
  dismissed = $state<string | null>(null);
  /** How the last check went that somebody asked for. */
  checked = $state.raw<UpdateCheck | null>(null);
  checking = $state(false);

  readonly visible = $derived.by(() => {
    const { state } = this;
    if (state.kind === 'idle') return false;
    return !((state.kind === 'available' || state.kind === 'ready') && state.version === this.dismissed);
  });

  constructor(
    private notice: Notice,
    private saving: Saving,
  ) {}

  start(): void {
    tarvik.update.onState((state) => (this.state = state));
    void this.#read();
  }

  async #read(): Promise<void> {
    try {
      this.state = await tarvik.update.state();
    } catch {
      // Nothing is on offer, as far as anybody knows.
    }
  }

  async check(): Promise<void> {
    if (this.checking) return;
    this.checking = true;
    this.checked = await tarvik.update
      .check()
      .catch((): UpdateCheck => ({ kind: 'failed', reason: 'Could not check for updates.' }));
    if (this.checked.kind === 'available') this.dismissed = null;
    this.checking = false;
  }

  /** A build that is ready is used at the next start all the same. */
  later(): void {
    const { state } = this;
    if (state.kind !== 'ready' && state.kind !== 'available' && state.kind !== 'failed') return;
    this.dismissed = state.version;
    if (state.kind === 'failed') this.state = { kind: 'available', version: state.version };
  }

  async install(): Promise<void> {
    if (this.state.kind === 'available' || this.state.kind === 'failed') await tarvik.update.install();
  }

  async restart(): Promise<void> {
    if (this.state.kind !== 'ready') return;
    await this.saving.saveAll();
    if (this.saving.dirtyCount > 0) this.notice.refuse('Save or close the unsaved files, then restart.');
    else tarvik.update.restart();
  }
}
