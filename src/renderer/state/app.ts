import { AppState } from './app-state.svelte.ts';
import { bringKept } from './keeper.ts';
import { readRestoredWindow } from './restored-window.ts';
import { readText } from './storage.ts';
import { SHELLS_KEY, unsentPlaces } from '../terminals/stored-shells.ts';

/** How long the page waits to hear which shells still run. */
const LIVING_MS = 2_000;

/** A reload of the page ends no shell: what runs must be known before the stored tabs are read. */
async function livingShells() {
  const late = new Promise<never[]>((resolve) => setTimeout(resolve, LIVING_MS, []));
  return Promise.race([tarvik.terminal.list().catch(() => []), late]);
}

const [living] = await Promise.all([livingShells(), bringKept(unsentPlaces(readText(SHELLS_KEY)))]);

/** The store that every view reads and calls. Modules that the store itself uses get what they need as hooks. */
export const app = new AppState(readRestoredWindow(living));
app.start();
