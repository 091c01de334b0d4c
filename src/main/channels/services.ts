import type { NativeCore } from '../../core/core.ts';

/** What the handlers reach; the composition root builds it. */
export interface Services {
  native(): NativeCore;
}
