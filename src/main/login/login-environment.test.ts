import { execFileSync } from 'node:child_process';
import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { applyLoginEnvironment, askShell, parseLoginEnvironment, renewSearchPath } from './login-environment.ts';

function shell(profile: string): string {
  const folder = mkdtempSync(join(tmpdir(), 'shell-'));
  const path = join(folder, 'shell');
  writeFileSync(path, `#!/bin/sh\n${profile}\nexec /bin/sh -c "$2"\n`);
  chmodSync(path, 0o755);
  return path;
}

test('what the login shell knows is added, and nothing is replaced', async () => {
  const SHELL = shell(`
    echo "Welcome! __TARVIK_ENV"
    export PATH="./node_modules/.bin:/sdk/bin::/usr/bin:/bin" ANDROID_HOME=/shell/sdk JAVA_HOME="/opt/a=b c" MULTI="one
two" SHLVL=7
    export EMPTY=filled
  `);
  const environment: Record<string, string | undefined> = {
    SHELL,
    PATH: '/usr/bin:/app/bin:',
    ANDROID_HOME: '/given',
    EMPTY: '',
    // Tarvik was started inside it.
    TMUX: '/tmp/tmux-1000/default,77,0',
    TMUX_PANE: '%3',
  };
  await applyLoginEnvironment(environment);
  expect(environment).toEqual({
    SHELL,
    PATH: '/sdk/bin:/usr/bin:/bin:/app/bin:./node_modules/.bin',
    ANDROID_HOME: '/given',
    JAVA_HOME: '/opt/a=b c',
    MULTI: 'one\ntwo',
    EMPTY: 'filled',
  });
});

test('a folder that new shells know is looked in, too, and nothing else of theirs is taken', async () => {
  const environment = { SHELL: shell('export PATH="/new/bin:$PATH" GIT_DIR=/elsewhere'), PATH: '/usr/bin:/app/bin' };
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await renewSearchPath(environment);
  expect(environment).toEqual({ SHELL: environment.SHELL, PATH: '/new/bin:/usr/bin:/app/bin' });

  // Whoever looks again at once does not wait for another shell.
  environment.SHELL = shell('export PATH="/newer/bin:$PATH"');
  await renewSearchPath(environment);
  expect(environment.PATH).not.toContain('/newer/bin');
  vi.runAllTimers();
  await renewSearchPath(environment);
  expect(environment.PATH).toContain('/newer/bin');
});

test('a shell that is not there, or says nothing of use, changes nothing', async () => {
  for (const SHELL of ['/no/such/shell', '/bin/false', shell('exit 3'), shell('echo hello; exit')]) {
    const environment = { SHELL, PATH: '/usr/bin' };
    await applyLoginEnvironment(environment);
    expect(environment).toEqual({ SHELL, PATH: '/usr/bin' });
  }
});

test('a shell that hangs is ended with all that it started', async () => {
  const mark = `7${process.pid}.25`;
  const printed = await askShell(
    shell(`printf half; sleep ${mark} & sleep ${mark}`),
    { PATH: process.env.PATH },
    3_000,
  );
  expect(printed).toBe('half');
  expect(parseLoginEnvironment(printed).size).toBe(0);
  expect(execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })).not.toContain(`sleep ${mark}`);
});

test('a program that the profile leaves behind keeps nobody waiting', async () => {
  const environment = { PATH: process.env.PATH, GIVEN: 'x' };
  const printed = await askShell(shell('sleep 600 & export LEFT=$!'), environment, 600_000);
  const known = parseLoginEnvironment(printed);
  process.kill(Number(known.get('LEFT')));
  expect(known.get('GIVEN')).toBe('x');
  expect(await askShell(shell('setsid sleep 3 & exit'), { PATH: process.env.PATH }, 300)).toBe('');
});
