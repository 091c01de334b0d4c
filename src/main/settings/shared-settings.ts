import { join } from 'node:path';
import type { Desktop } from '../../desktop/desktop.ts';
import { type SettingChanges, SETTINGS, type StoredSettings } from '../../shared/settings.ts';
import { Turns } from '../../shared/turns.ts';
import { JsonFile } from '../profile/json-file.ts';

/** Until what the disk refused is tried again (ms). */
const RETRY = 5_000;

/** Keeps what the person chose for Tarvik, and gives it to every page that is loaded (see bridge/settings.ts). */
export class SharedSettings {
  #file: JsonFile<StoredSettings>;
  #known: StoredSettings = {};
  /** Changed here and not on disk yet. Another window may have changed the rest. */
  #unwritten: SettingChanges = {};
  #turns = new Turns();
  #retry: NodeJS.Timeout | undefined;

  constructor(private desktop: Desktop) {
    this.#file = new JsonFile(join(desktop.folders.profile, 'settings.json'), (found) => apply({}, found));
  }

  async restore(): Promise<void> {
    this.#offer(await this.#file.read());
  }

  /** Fails where it cannot be written down, and goes on trying. */
  async change(changes: unknown): Promise<void> {
    // At once, for the page may be loaded again before the file is written, or the disk be full.
    this.#offer(apply(this.#known, changes));
    this.#unwritten = { ...this.#unwritten, ...Object(changes) };
    await this.#write();
  }

  /** Once more, before the program ends. */
  async stop(): Promise<void> {
    clearTimeout(this.#retry);
    await this.#write();
  }

  #write(): Promise<void> {
    return this.#turns.next(async () => {
      const changes = this.#unwritten;
      if (Object.keys(changes).length === 0) return;
      this.#unwritten = {};
      try {
        await this.#file.update((old) => apply(old, changes));
      } catch (error) {
        // What was changed meanwhile is newer.
        this.#unwritten = { ...changes, ...this.#unwritten };
        clearTimeout(this.#retry);
        this.#retry = setTimeout(() => void this.stop().catch(() => {}), RETRY);
        throw error;
      }
    });
  }

  #offer(settings: StoredSettings): void {
    this.#known = settings;
    this.desktop.setFact('settings', JSON.stringify(settings));
  }
}

/** Whoever sends or wrote them, only settings are taken. */
function apply(old: StoredSettings, changes: unknown): StoredSettings {
  const given = (changes ?? {}) as SettingChanges;
  const next = SETTINGS.map((name) => [name, name in Object(given) ? given[name] : old[name]]);
  return Object.fromEntries(next.filter(([, text]) => typeof text === 'string'));
}
