import { androidSetup } from './android-setup.ts';
import { appleSetup } from './apple-setup.ts';
import type { SetupCore } from './contract.ts';
import { flutterSetup } from './flutter-setup.ts';

export const setup: SetupCore = { androidSetup, appleSetup: (root) => appleSetup(root), flutterSetup };
