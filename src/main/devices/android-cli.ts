import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { runToEnd } from '../../core/tasks/guarded.ts';
import { findProgram } from '../../core/workspace/programs.ts';
import type { EmulatorProfile } from '../../shared/devices.ts';

const LIST_LIMIT = 30_000;

/** The command-line tool that makes emulators, and the kinds it can make. One that was found is not looked for again. */
export class AndroidCli {
  #found: Promise<{ cli: string; profiles: string[] } | null> | null = null;

  available(): Promise<{ cli: string; profiles: string[] } | null> {
    return (this.#found ??= find().then((found) => {
      // Whoever installs it now should not have to start Tarvik anew.
      if (!found) this.#found = null;
      return found;
    }));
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
export function findAndroidTool(alsoOffPath: boolean): Promise<string | null> {
  const usual = alsoOffPath ? ['/usr/local/bin', '/opt/homebrew/bin', join(homedir(), '.local/bin')] : [];
  return findProgram('android', [process.env['PATH'] ?? '', ...usual].join(delimiter));
}

async function find(): Promise<{ cli: string; profiles: string[] } | null> {
  const cli = await findAndroidTool(false);
  const profiles = cli ? await listProfiles(cli) : [];
  return cli && profiles.length > 0 ? { cli, profiles } : null;
}

async function listProfiles(cli: string): Promise<string[]> {
  const { code, stdout } = await runToEnd(cli, ['emulator', 'create', '--list-profiles'], { limit: LIST_LIMIT });
  const lines = code === 0 ? String(stdout).split('\n') : [];
  return lines.map((line) => line.trim()).filter((line) => /^[a-z][a-z0-9_]*$/.test(line));
}
