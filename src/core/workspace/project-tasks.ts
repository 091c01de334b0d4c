import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { BuildVariant, DetectedProject, ProviderId, Task } from '../../shared/workspace.ts';
import { androidModules } from './gradle-project.ts';

type Row = Pick<Task, 'name' | 'group' | 'command' | 'args' | 'problemMatchers'>;

/** What each kind of project lets one run, in the order in which it is shown. */
const LISTS: Partial<Record<ProviderId, (folder: string, variant: BuildVariant | null) => Promise<Row[]> | Row[]>> = {
  android: gradleTasks,
  flutter: () =>
    commands('flutter', { run: 'run', 'build apk': 'build', analyze: 'test', test: 'test', clean: 'clean' }),
  rust: () => commands('cargo', { build: 'build', check: 'build', run: 'run', test: 'test', clean: 'clean' }),
  go: () => commands('go', { 'build ./...': 'build', 'run .': 'run', 'test ./...': 'test', clean: 'clean' }),
  python: () => commands('python3', { '-m build': 'build', '-m pytest': 'test' }),
  node: packageScripts,
};

/** The tasks of one project. The chosen variant, when it is this project's, decides what its Android tasks build. */
export async function tasksOf(project: DetectedProject, chosen: BuildVariant | null): Promise<Task[]> {
  const variant = chosen?.metadata?.projectRoot === project.rootPath ? chosen : null;
  const lists = await Promise.all(
    project.matches.map(async ({ providerId }) => {
      const rows = (await LISTS[providerId]?.(project.rootPath, variant)) ?? [];
      return rows.map((row): Task => {
        const description = [row.command, ...row.args].join(' ');
        return {
          id: [project.id, providerId, row.name].join('/'),
          description,
          providerId,
          cwd: project.rootPath,
          ...row,
        };
      });
    }),
  );
  return lists.flat();
}

function commands(command: string, lines: Record<string, Task['group']>): Row[] {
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

/** By the words in a script's name; the first that fits. */
const GROUPS: [RegExp, Task['group']][] = [
  [/clean/, 'clean'],
  [/test|spec|e2e|coverage/, 'test'],
  [/build|compile|bundle|check|lint|type|package/, 'build'],
  [/start|dev|serve|run|preview|watch|storybook/, 'run'],
];

/** The package manager whose lock file lies beside the scripts runs them. */
const MANAGERS = { 'pnpm-lock.yaml': 'pnpm', 'yarn.lock': 'yarn', 'bun.lock': 'bun', 'bun.lockb': 'bun' };

async function packageScripts(folder: string): Promise<Row[]> {
  const scripts = await readScripts(folder);
  const files = await readdir(folder).catch((): string[] => []);
  const command = Object.entries(MANAGERS).find(([lock]) => files.includes(lock))?.[1] ?? 'npm';
  return scripts
    .filter((name) => !scripts.includes(name.replace(/^(?:pre|post)/, '')) || !/^(?:pre|post)./.test(name))
    .map((name) => ({
      name,
      group: GROUPS.find(([words]) => words.test(name.toLowerCase()))?.[1] ?? 'other',
      command,
      args: ['run', name],
    }));
}

async function readScripts(folder: string): Promise<string[]> {
  try {
    const { scripts } = JSON.parse(await readFile(join(folder, 'package.json'), 'utf8'));
    return Object.keys(scripts ?? {}).filter((name) => typeof scripts[name] === 'string');
  } catch {
    // A manifest in the middle of an edit lists nothing for the moment.
    return [];
  }
}
