import { realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { PROJECT_KINDS, type ProviderId } from '../../shared/project-kinds.ts';
import type { Toolchain } from '../../shared/workspace.ts';
import { findProgram, isProgram } from './programs.ts';
import { runTool } from './tool.ts';

interface Installation {
  rootPath: string;
  tools: Record<string, string>;
}

const ANDROID_TOOLS = {
  adb: 'platform-tools/adb',
  emulator: 'emulator/emulator',
  sdkmanager: 'cmdline-tools/latest/bin/sdkmanager',
  avdmanager: 'cmdline-tools/latest/bin/avdmanager',
};

/** Each of the other toolchains is known by a program. */
const KNOWN_BY_PROGRAM = Object.entries(PROJECT_KINDS).flatMap(([providerId, { toolchain }]) =>
  toolchain ? [{ providerId: providerId as ProviderId, ...toolchain }] : [],
);

/** What is installed on this machine, which may change at any moment. */
export class Toolchains {
  #xcode: Installation | null = null;

  /** Xcode is asked only once, as that takes a program of its own: until told that it may have changed. */
  forget(): void {
    this.#xcode = null;
  }

  /** Null when it is not installed. */
  async installation(provider: string): Promise<Installation | null> {
    if (provider === 'android') return findAndroid();
    return provider === 'apple' ? (this.#xcode ??= await findXcode()) : null;
  }

  async list(): Promise<Toolchain[]> {
    const [android, apple, ...others] = await Promise.all([
      this.installation('android'),
      this.installation('apple'),
      ...KNOWN_BY_PROGRAM.map(({ program }) => findProgram(program)),
    ]);
    const list: Toolchain[] = [];
    if (android) list.push({ providerId: 'android', name: 'Android SDK', rootPath: android.rootPath });
    if (apple) list.push({ providerId: 'apple', name: 'Xcode', rootPath: apple.rootPath });
    for (const [at, { providerId, name }] of KNOWN_BY_PROGRAM.entries()) {
      if (others[at]) list.push({ providerId, name, rootPath: dirname(others[at]) });
    }
    return list;
  }
}

/** Where the SDK is said to be, where its installers put it, or around the adb on the PATH. */
async function findAndroid(): Promise<Installation | null> {
  const places = [
    process.env['ANDROID_HOME'],
    process.env['ANDROID_SDK_ROOT'],
    join(homedir(), 'Android/Sdk'),
    join(homedir(), 'Library/Android/sdk'),
  ];
  for (const rootPath of places) {
    const tools = rootPath ? await toolsIn(rootPath) : {};
    if (rootPath && Object.keys(tools).length > 0) return { rootPath, tools };
  }
  const adb = await findProgram('adb');
  if (!adb) return null;
  const folder = dirname(await realpath(adb));
  const rootPath = basename(folder) === 'platform-tools' ? dirname(folder) : folder;
  return { rootPath, tools: { ...(await toolsIn(rootPath)), adb } };
}

async function toolsIn(rootPath: string): Promise<Record<string, string>> {
  const tools: Record<string, string> = {};
  for (const [name, place] of Object.entries(ANDROID_TOOLS)) {
    if (await isProgram(join(rootPath, place))) tools[name] = join(rootPath, place);
  }
  return tools;
}

async function findXcode(): Promise<Installation | null> {
  const [xcrun, xcodebuild] = await Promise.all([findProgram('xcrun'), findProgram('xcodebuild')]);
  if (!xcrun || !xcodebuild) return null;
  const { ok, stdout } = await runTool('xcode-select', ['-p'], 5_000);
  return { rootPath: (ok && stdout.trim()) || dirname(xcodebuild), tools: { xcrun, xcodebuild } };
}
