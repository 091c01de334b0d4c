import { join } from 'node:path';
import type { Desktop } from '../../desktop/desktop.ts';
import { type SettingChanges, SETTINGS, type StoredSettings } from '../../shared/settings.ts';
import { JsonFile } from '../profile/json-file.ts';

/** Keeps what the person chose for Tarvik, and gives it to every page that is loaded (see bridge/settings.ts). */
export class SharedSettings {
  #file: JsonFile<StoredSettings>;
  #known: StoredSettings = {};

  constructor(private desktop: Desktop) {
    this.#file = new JsonFile(join(desktop.folders.profile, 'settings.json'), (found) => apply({}, found));
  }

  async restore(): Promise<void> {
    this.#offer(await this.#file.read());
  }

  async change(changes: unknown): Promise<void> {
    // At once, for the page may be loaded again before the file is written, or the disk be full.
    this.#offer(apply(this.#known, changes));
    await this.#file.update((old) => apply(old, changes));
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
