/** A phone on a cable, ready to run apps: an Android SDK whose adb knows it and answers as the real one does. */
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { write } from './fixture.js';

const ADB = `#!/bin/sh
case "$*" in
  'devices -l') printf 'List of devices attached\\nR5CT10 device product:x model:Pixel_9 device:x transport_id:1\\n\\n' ;;
  '-s R5CT10 shell getprop sys.boot_completed') echo 1 ;;
  '-s R5CT10 shell getprop ro.product.cpu.abilist') echo arm64-v8a,armeabi-v7a ;;
  '-s R5CT10 '*) echo "adb: unknown command $*" >&2; exit 1 ;;
  *) echo "adb: device '$2' not found" >&2; exit 1 ;;
esac
`;

/** Answers the environment in which programs find that SDK. */
export function makePhone(sdk) {
  write(sdk, { 'platform-tools/adb': ADB });
  chmodSync(join(sdk, 'platform-tools/adb'), 0o755);
  return { ANDROID_HOME: sdk };
}
