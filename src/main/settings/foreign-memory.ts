import { join } from 'node:path';
import type { Desktop } from '../../desktop/desktop.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { PageMemory, StoredSettings } from '../../shared/settings.ts';
import { JsonFile } from '../profile/json-file.ts';

/**
 * What a page remembers that stands in a browser of the person's own (see bridge/foreign-storage.ts). What only a reload is
 * to outlive, as a request that was not sent, is not written down.
 */
export class ForeignMemory {
  #file: JsonFile<StoredSettings> | null = null;
  #known: PageMemory = { local: {}, session: {} };

  constructor(private desktop: Desktop) {}

  async restore(): Promise<void> {
    const place = join(this.desktop.folders.profile, 'foreign-window');
    // Of two programs without a display each has its own.
    const mine = this.desktop.drawsWindows ? place : this.desktop.settle(place).folder;
    this.#file = new JsonFile(`${mine}.json`, (found) => apply({}, found), { mode: 0o600 });
    this.#offer({ local: await this.#file.read(), session: {} });
  }

  async change(changes: unknown): Promise<void> {
    if (!isRecord(changes)) return;
    const { local, session } = this.#known;
    this.#offer({ local: apply(local, changes.local), session: apply(session, changes.session) });
    if (changes.local) await this.#file?.update((old) => apply(old, changes.local));
  }

  /** Settles once all that was told is written down. */
  async written(): Promise<void> {
    await this.#file?.read();
  }

  #offer(memory: PageMemory): void {
    this.#known = memory;
    this.desktop.setFact('memory', JSON.stringify(memory));
  }
}

function apply(old: StoredSettings, changes: unknown): StoredSettings {
  if (!isRecord(changes)) return old;
  return Object.fromEntries(
    Object.entries({ ...old, ...changes }).filter((entry) => typeof entry[1] === 'string'),
  ) as StoredSettings;
}
