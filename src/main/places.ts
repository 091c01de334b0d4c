import { join, resolve } from 'node:path';

/** Where the built parts of the program lie, seen from the built main script. */
const built = import.meta.dirname;
export const PAGES = resolve(built, '../renderer');
export const BRIDGE_SCRIPT = resolve(built, '../bridge/bridge.js');
export const NATIVE_FOLDER = resolve(built, '../../resources/native');
/** What agents start to reach Tarvik's tools. */
export const RELAY_SCRIPT = resolve(built, '../relay/tarvik-mcp.cjs');
/** Streams the screens of simulators; built only where there are any. */
export const SIMULATOR_HELPER = join(NATIVE_FOLDER, 'tarvik-simulator');

/** The entry script of one of our own host programs. */
export const hostScript = (name: string) => join(built, `${name}.js`);
