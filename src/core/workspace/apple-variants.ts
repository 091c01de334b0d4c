import { readdir } from 'node:fs/promises';
import type { BuildVariant, DetectedProject } from '../../shared/workspace.ts';
import { findProgram } from './programs.ts';
import { runTool } from './tool.ts';

/** Reading the schemes may mean resolving packages first. */
const LIST_LIMIT = 60_000;
const STANDARD = ['Debug', 'Release'];

export const isAppleContainer = (name: string) => /\.(?:xcworkspace|xcodeproj)$/.test(name);

/** Each scheme of an Xcode project in each configuration. A workspace is preferred: it knows the project's packages. */
export async function appleVariants(project: DetectedProject): Promise<BuildVariant[]> {
  const names = (await readdir(project.rootPath).catch(() => [])).filter(isAppleContainer).sort();
  const name = names.find((each) => each.endsWith('.xcworkspace')) ?? names[0];
  const xcodebuild = await findProgram('xcodebuild');
  if (!name || !xcodebuild) return [];
  const container = [name.endsWith('.xcworkspace') ? '-workspace' : '-project', name];
  const { ok, stdout } = await runTool(xcodebuild, ['-list', '-json', ...container], LIST_LIMIT, {
    cwd: project.rootPath,
  });
  const { schemes, configurations } = ok ? readList(stdout) : { schemes: [], configurations: [] };
  return schemes.flatMap((scheme) =>
    configurations.map((configuration) => ({
      id: [project.id, scheme, configuration].join(':'),
      name: `${scheme} ${configuration}`,
      providerId: 'apple' as const,
      runnable: true,
      scheme,
      configuration,
      metadata: { projectRoot: project.rootPath, container },
    })),
  );
}

function readList(text: string): { schemes: string[]; configurations: string[] } {
  try {
    // Notes about packages may stand before the answer.
    const { workspace, project } = JSON.parse(text.slice(text.indexOf('{')));
    const configurations: string[] = project?.configurations ?? STANDARD;
    const debugFirst = configurations.toSorted((a, b) => Number(b === 'Debug') - Number(a === 'Debug'));
    return { schemes: (workspace ?? project)?.schemes ?? [], configurations: debugFirst };
  } catch {
    return { schemes: [], configurations: [] };
  }
}
