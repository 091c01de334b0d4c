/** The Mac, as far as a packaged Tarvik speaks with it: by its own tools, named by their place. */
import { execFile, spawn } from 'node:child_process';
import { basename, dirname, resolve } from 'node:path';

type Said = { stdout: string; stderr: string };

export interface Mac {
  platform: string;
  execPath: string;
  /** Rejects when the program cannot start or fails. */
  run(program: string, args: string[], limitMs?: number): Promise<Said>;
}

export const thisMac: Mac = {
  platform: process.platform,
  execPath: process.execPath,
  run: (program, args, limitMs = 0) =>
    new Promise((resolve, reject) => {
      execFile(program, args, { timeout: limitMs }, (error, stdout, stderr) =>
        error ? reject(error) : resolve({ stdout, stderr }),
      );
    }),
};

export const LSREGISTER =
  '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister';

/** The bundle that the program runs from; null when it was started from its sources. */
export function runningBundle({ platform, execPath }: Mac): string | null {
  const bundle = resolve(dirname(execPath), '../..');
  return platform === 'darwin' && bundle.endsWith('.app') ? bundle : null;
}

export const onDiskImage = (bundle: string): boolean => bundle.startsWith('/Volumes/');

/** The system runs a program fresh from the network in a place of its own: here is where the person put it. */
export async function originalBundle(mac: Mac, bundle: string): Promise<string | null> {
  if (!bundle.includes('/AppTranslocation/')) return bundle;
  try {
    const { stdout } = await mac.run('/usr/bin/security', ['translocate-original-path', bundle]);
    const place =
      stdout
        .split('\n')
        .findLast((line) => line.trim() !== '')
        ?.trim() ?? '';
    return place.startsWith('/') ? place : null;
  } catch {
    return null;
  }
}

export async function bundleValue(mac: Mac, bundle: string, key: string): Promise<string> {
  const args = ['-c', `Print :${key}`, `${bundle}/Contents/Info.plist`];
  return (await mac.run('/usr/libexec/PlistBuddy', args)).stdout.trim();
}

/** Opens a program once this one has ended. */
export function openAfterExit(bundle: string): void {
  const wait = 'while kill -0 "$1" 2>/dev/null; do sleep 0.2; done; open "$2"';
  const args = ['-c', wait, basename(bundle), String(process.pid), bundle];
  spawn('/bin/sh', args, { detached: true, stdio: 'ignore' }).unref();
}
