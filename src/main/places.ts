import { join, resolve } from 'node:path';

/** Where the built parts of the program lie, seen from the built main script. */
const built = import.meta.dirname;
export const PAGES = resolve(built, '../renderer');
export const BRIDGE_SCRIPT = resolve(built, '../bridge/bridge.js');
export const NATIVE_FOLDER = resolve(built, '../../resources/native');

/** The entry script of one of our own host programs. */
export const hostScript = (name: string) => join(built, `${name}.js`);
