import { execFileSync, spawn } from 'node:child_process';
import { chmodSync, existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import ts from 'typescript';
import { expect, onTestFinished, test } from 'vitest';

/** As after "sudo". Only the machine's own user can play two others. */
test.skipIf(process.getuid!() !== 0)(
  'of what runs for somebody else the words tell which script it reads',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'scripts-'));
    for (const place of [tmpdir(), folder]) chmodSync(place, statSync(place).mode | 0o55);
    const { outputText } = ts.transpileModule(readFileSync(new URL('running-scripts.ts', import.meta.url), 'utf8'), {
      compilerOptions: { module: ts.ModuleKind.ESNext, target: ts.ScriptTarget.ES2022 },
    });
    writeFileSync(join(folder, 'running.mjs'), outputText);
    const ask = `
    const { isReadByShell } = await import('./running.mjs');
    const { statSync } = await import('node:fs');
    const asked = (name) => isReadByShell(process.cwd() + '/' + name, statSync(name, { bigint: true }));
    console.log(asked('run'), asked('other'));`;
    const answers = () => {
      const args = ['--input-type=module', '--eval', ask];
      return execFileSync(process.execPath, args, { cwd: folder, uid: 65_534, gid: 65_534, encoding: 'utf8' }).trim();
    };
    for (const name of ['run', 'other']) writeFileSync(join(folder, name), ': > begun\nsleep 1234 & wait $!\n');
    expect(answers()).toBe('false false');
    const running = spawn('bash', ['-e', './run'], { cwd: folder, stdio: 'ignore', detached: true });
    onTestFinished(() => void process.kill(-running.pid!));
    await expect.poll(() => existsSync(join(folder, 'begun'))).toBe(true);
    expect(answers()).toBe('true false');
  },
);
