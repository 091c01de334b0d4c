import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { NativeCore } from '../core/core.ts';
import { NATIVE_FOLDER } from './places.ts';

let loaded: NativeCore | undefined;
let prepare: (core: NativeCore) => void = () => {};

/** What the core must know before anybody else uses it. */
export function prepareNative(job: typeof prepare): void {
  prepare = job;
}

/** The native core, loaded at first use. A load that failed is tried again: the core may have been built since. */
export function native(): NativeCore {
  if (loaded) return loaded;
  try {
    const { core } = createRequire(import.meta.url)(join(NATIVE_FOLDER, 'index.cjs')) as { core: NativeCore };
    prepare(core);
    return (loaded = core);
  } catch (error) {
    throw new Error(
      `Tarvik's native core could not be loaded from ${NATIVE_FOLDER}. Build it with "npm run build". (${error})`,
    );
  }
}
