import { realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { FlutterSetupReport } from '../../shared/setup.ts';
import { findProgram } from '../workspace/programs.ts';
import { readProjectFile } from '../workspace/project-files.ts';
import { runTool } from '../workspace/tool.ts';

const ASK_LIMIT = 10_000;

export async function flutterSetup(root: string): Promise<FlutterSetupReport> {
  const pubspec = (await readProjectFile(join(root, 'pubspec.yaml'))) ?? '';
  if (!/^[^\S\n]+sdk:\s*flutter\b/m.test(pubspec))
    return { flutterApp: false, flutter: null, version: null, issues: [] };
  const flutter = await findProgram('flutter');
  if (!flutter) {
    const message = 'Flutter is not installed, or its folder is not on the PATH.';
    return { flutterApp: true, flutter, version: null, issues: [{ message }] };
  }
  return { flutterApp: true, flutter, version: await versionOf(flutter), issues: [] };
}

/** Its own files say it at once; the program takes seconds. */
async function versionOf(flutter: string): Promise<string | null> {
  const folder = dirname(dirname(await realpath(flutter)));
  const noted = await readProjectFile(join(folder, 'bin/cache/flutter.version.json'));
  const said = noted ?? (await runTool(flutter, ['--version', '--machine'], ASK_LIMIT)).stdout;
  return /"frameworkVersion"\s*:\s*"([^"]+)"/.exec(said)?.[1] ?? null;
}
