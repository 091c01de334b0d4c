import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';

const OPENER = process.platform === 'darwin' ? 'open' : 'xdg-open';

/** Opens a file or an address with the program that the person chose for it. */
export function open(target: string): void {
  void run(OPENER, [target]);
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
  if (!shown) open(dirname(path));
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
