import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import ts from 'typescript';
import { expect, test } from 'vitest';
import { isRunning } from './is-running.ts';

test('a crash leaves nothing of the watched groups, and touches no other', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-guard-'));
  const guard = ts.transpileModule(readFileSync(new URL('guard.ts', import.meta.url), 'utf8'), {
    compilerOptions: { target: ts.ScriptTarget.ES2022, module: ts.ModuleKind.ESNext },
  });
  writeFileSync(join(folder, 'guard.mjs'), guard.outputText);
  writeFileSync(
    join(folder, 'main.mjs'),
    `import { spawn } from 'node:child_process';
    import { Guard } from './guard.mjs';
    const guard = new Guard();
    const start = (script) => spawn('sh', ['-c', script], { detached: true, stdio: 'ignore' }).pid;
    const [polite, free, stubborn] = [start('sleep 60'), start('sleep 600'), start('trap "" TERM; sleep 60; sleep 60')];
    for (const pid of [polite, free, stubborn]) guard.watch(pid);
    guard.release(free);
    const hook = (name) =>
      start(\`trap 'echo INT >> \${name}' INT; until [ -s \${name} ]; do sleep 0.05; done; sleep 0.5; echo restored >> \${name}\`);
    const [commit, stopped] = [hook('commit'), hook('stopped')];
    for (const pid of [commit, stopped]) guard.watch(pid, 'INT');
    setTimeout(() => {
      process.kill(-stopped, 'SIGINT');
      guard.watch(stopped, 'told');
      console.log(polite, free, stubborn);
    }, 200);
    setInterval(() => {}, 1_000);`,
  );
  const tarvik = spawn(process.execPath, [join(folder, 'main.mjs')], {
    cwd: folder,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [polite, free, stubborn] = String((await once(tarvik.stdout, 'data'))[0])
    .split(' ')
    .map(Number) as [number, number, number];
  expect([polite, free, stubborn].map(isRunning)).toEqual([true, true, true]);
  tarvik.kill('SIGKILL');
  await expect.poll(() => isRunning(polite)).toBe(false);
  await expect.poll(() => isRunning(stubborn)).toBe(false);
  // What a commit's hooks have moved aside is put back, and nobody interrupts them in that.
  const saidBy = (name: string) => readFileSync(join(folder, name), 'utf8');
  for (const name of ['commit', 'stopped']) await expect.poll(() => saidBy(name)).toBe('INT\nrestored\n');
  expect(isRunning(free)).toBe(true);
  process.kill(-free, 'SIGKILL');
});
