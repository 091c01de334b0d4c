import { execFile } from 'node:child_process';
import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { EmulatorProfile } from '../../shared/devices.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { TaskStream } from '../tasks/task-stream.ts';

const LIST_LIMIT = 30_000;

/** The command-line tool that makes emulators, and the kinds it can make. It is looked for once. */
export class AndroidCli {
  #found: Promise<{ cli: string; profiles: string[] } | null> | null = null;

  available(): Promise<{ cli: string; profiles: string[] } | null> {
    return (this.#found ??= find());
  }

  async profiles(): Promise<EmulatorProfile[]> {
    const found = await this.available();
    return (found?.profiles ?? []).map((id) => {
      const words = id.replaceAll('_', ' ');
      return { id, label: words.charAt(0).toUpperCase() + words.slice(1) };
    });
  }
}

/** The tool on the PATH, or where its installers put it for people whose PATH does not say so. */
export async function findAndroidTool(alsoOffPath: boolean): Promise<string | null> {
  const usual = alsoOffPath ? ['/usr/local/bin', '/opt/homebrew/bin', join(homedir(), '.local/bin')] : [];
  for (const folder of [...(process.env['PATH'] ?? '').split(delimiter).filter(Boolean), ...usual]) {
    const tool = join(folder, 'android');
    if (
      await access(tool, constants.X_OK)
        .then(() => true)
        .catch(() => false)
    )
      return tool;
  }
  return null;
}

async function find(): Promise<{ cli: string; profiles: string[] } | null> {
  const cli = await findAndroidTool(false);
  const profiles = cli ? await listProfiles(cli) : [];
  return cli && profiles.length > 0 ? { cli, profiles } : null;
}

function listProfiles(cli: string): Promise<string[]> {
  return new Promise((resolve) => {
    execFile(cli, ['emulator', 'create', '--list-profiles'], { timeout: LIST_LIMIT }, (error, stdout) => {
      const lines = error ? [] : stdout.split('\n').map((line) => line.trim());
      resolve(lines.filter((line) => /^[a-z][a-z0-9_]*$/.test(line)));
    });
  });
}

/** Makes an emulator; what the tool says meanwhile stands in the checkout's console. */
export async function createAndroidEmulator(
  { cli, stream, taskPrefix }: { cli: AndroidCli; stream: TaskStream; taskPrefix: string },
  profile: unknown,
): Promise<Outcome> {
  const found = await cli.available();
  if (!found) return { ok: false, error: 'The android command line tool is not installed.' };
  if (!found.profiles.some((known) => known === profile)) {
    return { ok: false, error: 'The android tool does not know that kind of device.' };
  }
  const id = `${taskPrefix}android:emulator:create`;
  const args = ['emulator', 'create', `--profile=${profile}`];
  stream.log(id, `android ${args.join(' ')}\n`);
  try {
    const { code } = await stream.run(id, found.cli, args, { cwd: homedir(), matchers: [] });
    if (code === 0) return { ok: true };
    return { ok: false, error: 'The emulator could not be made. What the android tool said is in the Run console.' };
  } catch (error) {
    return { ok: false, error: (error as Error).message || 'The android tool could not be started.' };
  }
}
