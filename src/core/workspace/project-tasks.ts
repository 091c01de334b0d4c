import { join, relative } from 'node:path';
import { PROJECT_KINDS, type ProviderId } from '../../shared/project-kinds.ts';
import type { BuildVariant, DetectedProject, Task } from '../../shared/workspace.ts';
import { androidModules } from './gradle-project.ts';
import { packageScripts } from './package-scripts.ts';
import { isProgram } from './programs.ts';

type Row = Pick<Task, 'name' | 'group' | 'command' | 'args' | 'problemMatchers'> & {
  /** A folder of the project in which it runs, when it is not the project's own. */
  place?: string;
};

/** What a project lets one run, in the order in which it is shown. */
async function rowsOf(kind: ProviderId, folder: string, variant: BuildVariant | null): Promise<Row[]> {
  if (kind === 'android') return gradleTasks(folder, variant);
  if (kind === 'node') return nodeTasks(folder);
  const { toolchain, tasks = {} } = PROJECT_KINDS[kind];
  return toolchain ? commands(kind === 'python' ? await pythonOf(folder) : toolchain.program, tasks) : [];
}

/**
 * The tasks of one project. Their ids name its place below `checkout`, as their names do: two folders of one checkout
 * may both have a "dev". The chosen variant, when it is this project's, decides what its Android tasks build.
 */
export async function tasksOf(
  checkout: string,
  { id, rootPath, matches }: DetectedProject,
  chosen: BuildVariant | null,
): Promise<Task[]> {
  const variant = chosen?.metadata?.projectRoot === rootPath ? chosen : null;
  const lists = await Promise.all(
    matches.map(async ({ providerId }) => {
      const rows = await rowsOf(providerId, rootPath, variant);
      return rows.map(({ place = '', ...row }): Task => {
        const cwd = join(rootPath, place);
        const shownPlace = join(id, place);
        return {
          ...row,
          id: [relative(checkout, cwd) || '.', providerId, row.name].join('/'),
          name: shownPlace === '.' ? row.name : `${shownPlace}: ${row.name}`,
          description: [row.command, ...row.args].join(' '),
          providerId,
          cwd,
        };
      });
    }),
  );
  return lists.flat();
}

/** A project's own environment has the packages that its tasks need. */
async function pythonOf(folder: string): Promise<string> {
  for (const environment of ['.venv', 'venv']) {
    if (await isProgram(join(folder, environment, 'bin/python'))) return `./${environment}/bin/python`;
  }
  return 'python3';
}

function commands(command: string, lines: Readonly<Record<string, Task['group']>>): Row[] {
  return Object.entries(lines).map(([line, group]) => ({
    name: line.replace(/^-m /, ''),
    group,
    command,
    args: line.split(' '),
  }));
}

async function gradleTasks(folder: string, variant: BuildVariant | null): Promise<Row[]> {
  const modules = await androidModules(folder);
  const chosen = modules.find((module) => module.directory === variant?.metadata?.moduleDirectory);
  const module = chosen ?? modules.find((each) => each.kind === 'application') ?? modules[0];
  const name = variant?.metadata?.variantName ?? 'debug';
  const target = name.charAt(0).toUpperCase() + name.slice(1);
  const row = (name: string, group: Task['group'], task: string): Row => {
    return { name, group, command: './gradlew', args: [task], problemMatchers: ['tarvik.gradle'] };
  };
  return [
    row('assemble', 'build', `${module?.path}:assemble${target}`),
    ...(module?.kind === 'application' ? [row('install', 'run', `${module.path}:install${target}`)] : []),
    row('unit tests', 'test', `${module?.path}:test${target}UnitTest`),
    row('lint', 'test', `${module?.path}:lint${target}`),
    row('clean', 'clean', 'clean'),
  ];
}

async function nodeTasks(folder: string): Promise<Row[]> {
  return (await packageScripts(folder)).map(({ folder: place, name, group, command }) => {
    return { place, name, group, command, args: ['run', name] };
  });
}
