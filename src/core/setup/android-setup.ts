/** Which Android SDK builds use, and what of it a project needs that is not there. */
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { AndroidIssue, AndroidSetupReport } from '../../shared/setup.ts';
import { androidModules, catalogueVersions } from '../workspace/gradle-project.ts';
import { readProjectFile } from '../workspace/project-files.ts';
import { workspace } from '../workspace/workspace.ts';

const namesIn = async (folder: string): Promise<Set<string>> => new Set(await readdir(folder).catch(() => []));

export async function androidSetup(root: string): Promise<AndroidSetupReport> {
  const gradleRoot = await gradleRootOf(root);
  const usual = join(homedir(), process.platform === 'darwin' ? 'Library/Android/sdk' : 'Android/Sdk');
  if (gradleRoot === null) {
    return { gradleRoot, sdk: null, installTo: usual, compileSdks: [], unreadCompileSdks: 0, issues: [] };
  }
  const [used, wants] = await Promise.all([usedSdk(gradleRoot, usual), wantsOf(gradleRoot)]);
  const { named, ...sdk } = used;
  const issues: AndroidIssue[] = [];
  if (named && sdk.sdkSource !== 'local.properties') {
    const sdkDir = sdk.sdk ?? sdk.installTo;
    issues.push({
      code: 'sdk_dir',
      message: `sdk.dir in local.properties names ${named}, where there is no Android SDK.`,
      packages: [],
      sdkDir,
    });
  }
  issues.push(...(await missing(sdk.sdk, wants)));
  const { compileSdks, unreadCompileSdks } = wants;
  return { gradleRoot, ...sdk, compileSdks, unreadCompileSdks, issues };
}

async function gradleRootOf(root: string): Promise<string | null> {
  for (const folder of [root, join(root, 'android')]) {
    if ((await androidModules(folder)).length > 0) return folder;
  }
  return null;
}

const isSdk = async (folder: string) => {
  const names = await namesIn(folder);
  return ['platforms', 'platform-tools', 'build-tools', 'emulator', 'cmdline-tools'].some((name) => names.has(name));
};

type Sdk = Pick<AndroidSetupReport, 'sdk' | 'sdkSource' | 'installTo'>;

/** Gradle looks at sdk.dir, then at ANDROID_HOME and nowhere else; where neither is set, Tarvik hands it what it found. */
async function usedSdk(gradleRoot: string, usual: string): Promise<Sdk & { named: string | null }> {
  const named = sdkDirIn((await readProjectFile(join(gradleRoot, 'local.properties'))) ?? '');
  if (named !== null && (await isSdk(named))) {
    return { named, sdk: named, sdkSource: 'local.properties', installTo: named };
  }
  const home = process.env['ANDROID_HOME'];
  if (home) {
    return {
      named,
      ...((await isSdk(home)) ? { sdk: home, sdkSource: 'environment' } : { sdk: null }),
      installTo: home,
    };
  }
  const found = (await workspace.toolchainInstallation('android'))?.rootPath ?? null;
  return { named, sdk: found, ...(found && { sdkSource: 'found' }), installTo: found ?? usual };
}

/** In a properties file the last line counts; a backslash keeps the next sign as it is, or names it by its number. */
function sdkDirIn(properties: string): string | null {
  const lines = [...properties.matchAll(/^[ \t]*sdk\.dir[ \t]*[=:][ \t]*([^\r\n]*)/gm)];
  const sign = (_: string, code: string | undefined, plain: string) =>
    code === undefined ? plain : String.fromCharCode(parseInt(code, 16));
  return (
    lines
      .at(-1)?.[1]!
      .replace(/\\(?:u([0-9a-f]{4})|(.))/gi, sign)
      .trim() || null
  );
}

type Wants = { compileSdks: string[]; unreadCompileSdks: number; buildTools: string[]; ndks: string[] };

async function wantsOf(gradleRoot: string): Promise<Wants> {
  const [modules, versions] = await Promise.all([androidModules(gradleRoot), catalogueVersions(gradleRoot)]);
  const read = (name: RegExp) => modules.map(({ script }) => versionIn(script, name, versions));
  const known = (found: (string | null | undefined)[]) => [
    ...new Set(found.filter((version) => typeof version === 'string')),
  ];
  const compileSdks = read(/\bcompileSdk(?:Version)?\b/);
  return {
    compileSdks: known(compileSdks).sort((a, b) => Number(a) - Number(b)),
    // A module that names none has it from a plugin of the project's own.
    unreadCompileSdks: compileSdks.filter((version) => typeof version !== 'string').length,
    buildTools: known(read(/\bbuildToolsVersion\b/)),
    ndks: known(read(/\bndkVersion\b/)),
  };
}

/** Undefined: it is not named; null: it is, but the value comes from elsewhere. */
function versionIn(script: string, name: RegExp, versions: ReadonlyMap<string, string>): string | null | undefined {
  const at = name.exec(script);
  if (!at) return undefined;
  const value = script.slice(at.index + at[0].length, at.index + at[0].length + 200).split('\n', 1)[0]!;
  const block = /^\s*\{[^}]*?release\((\d+)\)/.exec(script.slice(at.index + at[0].length, at.index + 300));
  if (block) return block[1]!;
  const written = /^(?:\.set)?\s*[=(]?\s*["']?(?:android-)?(\d+(?:\.\d+)*(?:-\w+)?)["']?\s*\)?\s*(?:[;}]|$)/.exec(
    value,
  );
  if (written) return written[1]!;
  const alias = /\bversions\.([\w.]+?)(?:\.get\(\)|\.toInt|\s|\)|$)/.exec(value)?.[1];
  return (alias && versions.get(alias)) ?? null;
}

async function missing(sdk: string | null, { compileSdks, buildTools, ndks }: Wants): Promise<AndroidIssue[]> {
  const inside = (folder: string) => (sdk === null ? new Set<string>() : namesIn(join(sdk, folder)));
  const [top, platforms, tools, installedNdks, licences] = await Promise.all(
    ['.', 'platforms', 'build-tools', 'ndk', 'licenses'].map(inside),
  );
  const issues: AndroidIssue[] = [];
  const lacks = (code: AndroidIssue['code'], message: string, ...packages: string[]) =>
    issues.push({ code, message, packages });
  if (sdk === null) lacks('no_sdk', 'There is no Android SDK.', 'platform-tools');
  else if (!top!.has('platform-tools'))
    lacks('platform_tools', 'The SDK has no platform tools, and with them no adb.', 'platform-tools');
  for (const version of compileSdks) {
    // A platform may come with a smaller version of its own.
    const isThere = [...platforms!].some(
      (name) => name === `android-${version}` || name.startsWith(`android-${version}.`),
    );
    if (!isThere)
      lacks(
        'platform',
        `The platform that the project compiles against, API ${version}, is not installed.`,
        `platforms/android-${version}`,
      );
  }
  for (const version of buildTools) {
    if (!tools!.has(version))
      lacks(
        'build_tools',
        `The project asks for build tools ${version}, which are not installed.`,
        `build-tools/${version}`,
      );
  }
  for (const version of ndks) {
    if (!installedNdks!.has(version))
      lacks('ndk', `The project asks for NDK ${version}, which is not installed.`, `ndk/${version}`);
  }
  if (sdk !== null && !licences!.has('android-sdk-license')) {
    lacks('licenses', 'The licences of the Android SDK were not accepted yet: "sdkmanager --licenses" asks for that.');
  }
  if (!top!.has('emulator')) lacks('no_emulator', 'The Android emulator is not installed.', 'emulator');
  return issues;
}
