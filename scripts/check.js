/**
 * Checks the types of every room, each of which sees only the globals and the rooms that it has at run time, and looks
 * for names that nothing uses and promises whose failure nobody would hear of.
 */
import { spawn } from 'node:child_process';
import { wrongImports } from './wrong-imports.js';

const run = (command, args) =>
  new Promise((resolve) => {
    const child = spawn('node', [`node_modules/${command}`, ...args], { stdio: 'inherit' });
    child.on('exit', (code) => resolve(code ?? 1));
  });

/** The linter does not read views: it gets what svelte-check has made of them, which has types. */
async function checkViews() {
  const types = await run('svelte-check/bin/svelte-check', [
    // What it keeps for the next check must lie below it: from elsewhere it finds none of the page's modules.
    '--workspace',
    'src/renderer',
    '--tsconfig',
    'tsconfig.json',
    '--output',
    'human',
    '--incremental',
    '--threshold',
    'warning',
  ]);
  const others = ['no-unused-vars', 'typescript/no-misused-promises'].flatMap((rule) => ['--allow', rule]);
  const views = 'src/renderer/.svelte-check/svelte';
  return Math.max(types, await run('oxlint/bin/oxlint', ['--type-aware', '--quiet', '--no-ignore', ...others, views]));
}

const codes = await Promise.all([
  run('typescript/bin/tsc', ['--build', 'src/tsconfig.json']),
  run('typescript/bin/tsc', ['--project', 'tests']),
  checkViews(),
  run('oxlint/bin/oxlint', ['--type-aware', '--quiet']),
]);
const wrong = wrongImports();
for (const line of wrong) console.error(line);
process.exitCode = Math.max(...codes, wrong.length && 1);
