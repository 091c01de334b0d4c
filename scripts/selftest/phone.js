/** A phone on a cable and an emulator, ready to run apps: an Android SDK whose adb knows them. */
import { chmodSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { write } from './fixture.js';

/** The same adb that the tests have: the self-test runs without what they are written in. */
const TOOLS = resolve(import.meta.dirname, '../../src/core/workspace/fake-tools');

/** Answers the environment in which programs find that SDK. */
export function makePhone(sdk) {
  const state = join(sdk, 'state');
  write(sdk, {
    'platform-tools/adb': `#!/bin/sh
state='${state}' tools='${TOOLS}' node='${process.execPath}'
. "$tools/head.sh"
. "$tools/adb.sh"
`,
    'state/devices/R5CT10': 'device 1 Pixel_9\n',
    'state/devices/emulator-5554': 'device 1 sdk_gphone64 Tablet\n',
  });
  chmodSync(join(sdk, 'platform-tools/adb'), 0o755);
  return { ANDROID_HOME: sdk };
}
