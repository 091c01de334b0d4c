import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';

const OPENER = process.platform === 'darwin' ? 'open' : 'xdg-open';

/** Whoever has not refused by then (ms) has opened it: a browser that it starts may keep the opener until it ends. */
const REFUSES = 2_000;

/** Opens a file or an address with the program that the person chose for it. False: there is none, or it refused. */
export function open(target: string): Promise<boolean> {
  return Promise.race([run(OPENER, [target]), sleep(REFUSES, true, { ref: false })]);
}

/** Shows a file in the file manager, chosen in its folder where the file manager can do that. */
export async function reveal(path: string): Promise<void> {
  if (process.platform === 'darwin') return void (await run('open', ['-R', path]));
  const shown = await run('dbus-send', [
    '--session',
    '--print-reply',
    '--reply-timeout=2000',
    '--dest=org.freedesktop.FileManager1',
    '/org/freedesktop/FileManager1',
    'org.freedesktop.FileManager1.ShowItems',
    // A comma would end the list's first item.
    `array:string:${pathToFileURL(path).href.replaceAll(',', '%2C')}`,
    'string:',
  ]);
  if (!shown) await open(dirname(path));
}

/** Moves a file or folder to the Trash; fails with the reason when it stays. */
export async function trash(path: string): Promise<void> {
  const { default: trashItems } = await import('trash');
  await trashItems(path, { glob: false });
}

/** Whether the program ran and was content. What it opens outlives us, so it gets a session of its own. */
function run(program: string, args: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true });
    child.on('error', () => resolve(false));
    child.on('exit', (code) => resolve(code === 0));
    child.unref();
  });
}
