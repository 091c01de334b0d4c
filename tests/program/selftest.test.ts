import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { runSelfTest } from '../../scripts/selftest/run.js';
import { isRunning } from '../../src/core/tasks/is-running.ts';
import { FakeTools } from '../../src/core/workspace/fake-tools.ts';
import { scratchRepository } from '../../src/core/git/scratch-repository.ts';
import { descendantsOf, type Process } from './processes.ts';

test('without a folder to work on only the page itself is tested', async () => {
  let printed = '';
  // A project to choose from, for else the welcome screen says almost nothing.
  const env = { TARVIK_SHOT_FOLDER: import.meta.dirname };
  const code = await runSelfTest({ focus: 'none', folder: false, env, write: (text) => (printed += text) });
  const [lines, report] = printed.split(/^(?=\{)/m);
  expect(lines!.replace(/.*\(skipped, not in focus\)\n/g, '')).toBe(
    'SMOKE: render\nSMOKE: focused on none; other stages were skipped\nSMOKE PASS\n',
  );
  expect(JSON.parse(report!)).toMatchObject({ mounted: true, uiFont: 'Inter' });
  expect(code).toBe(0);
});

test('a run that a git hook starts leaves the repository of the hook alone', async () => {
  const project = scratchRepository(join(mkdtempSync(join(tmpdir(), 'tarvik-hook-')), 'project'));
  project.commit('First', { 'app.js': 'one\n' });
  project.write('app.js', 'two\n');
  project.git('add', '--all');
  const state = () => project.git('log', '--all', '--stat') + project.git('status') + project.git('config', '--list');
  const before = state();
  for (const [name, value] of Object.entries({ GIT_DIR: '.git', GIT_INDEX_FILE: '.git/index' })) {
    vi.stubEnv(name, join(project.root, value));
  }
  onTestFinished(() => void vi.unstubAllEnvs());
  const code = await runSelfTest({ focus: 'none', write: () => {} });
  vi.unstubAllEnvs();
  expect([state(), code]).toEqual([before, 0]);
});

test('a page whose process is killed ends the test, and nothing is left running', async () => {
  let printed = '';
  let program = 0;
  let started: Process[] = [];
  const code = await runSelfTest({
    started: ({ pid }) => (program = pid!),
    write: (text) => {
      printed += text;
      if (!text.includes('SMOKE: workspace')) return;
      started = descendantsOf(program);
      for (const { pid, command } of started) if (command.includes('--type=renderer')) process.kill(pid, 'SIGKILL');
    },
  });
  expect(printed).toBe('SMOKE: render\nSMOKE: workspace\nSMOKE FAIL: renderer gone (crashed)\n');
  expect(code).toBe(1);
  await expect.poll(() => started.filter(({ pid }) => isRunning(pid))).toEqual([]);
});

// Its waits are as long as a person's patience, whatever else keeps the machine busy: hence another try.
test('the program passes its own test', { retry: 2, timeout: 900_000 }, async () => {
  let printed = '';
  const code = await runSelfTest({ write: (text) => (printed += text) });
  // What it complains of, not the whole report. What could not be tried is no success either.
  expect(/SMOKE FAIL.*?(?=\n\{|$)/s.exec(printed)?.[0]).toBeUndefined();
  expect(printed.match(/^SMOKE SKIP.*$/gm)).toBeNull();
  expect(code).toBe(0);
});

test('without a phone there is nothing to choose, and that is no fault', async () => {
  let printed = '';
  // A developer's own adb may well know one.
  const env = { ANDROID_HOME: new FakeTools().env['ANDROID_HOME']! };
  const code = await runSelfTest({ focus: 'devices', phone: false, env, write: (text) => (printed += text) });
  expect(printed).toMatch(/^SMOKE: device picker$/m);
  expect(printed).toContain('"present": false');
  expect(code).toBe(0);
});

/** A committed project in which somebody is at work, and a profile that knows it. */
function makeDesk() {
  const place = mkdtempSync(join(tmpdir(), 'tarvik-picture-'));
  const [home, profile] = [join(place, 'home'), join(place, 'profile')];
  for (const folder of [home, profile]) mkdirSync(folder);
  const project = scratchRepository(join(place, 'project'));
  project.commit('First', { 'app.js': 'function constant() {\n}\n', 'notes.txt': 'one\n' });
  project.write('notes.txt', 'two\n');
  const recent = JSON.stringify([home, project.root]);
  writeFileSync(join(profile, 'recent-folders.json'), recent);
  return { place, home, profile, project, recent };
}

async function takePicture({ place, home, profile, project }: ReturnType<typeof makeDesk>, popup: string, tool = '') {
  const { DISPLAY, WAYLAND_DISPLAY, ...inherited } = process.env;
  const picture = join(place, 'window.png');
  const program = spawn(process.execPath, [resolve(import.meta.dirname, '../../out/main/main.js')], {
    env: {
      ...inherited,
      HOME: home,
      SHELL: '/bin/sh',
      TARVIK_USER_DATA: profile,
      TARVIK_SHOT: picture,
      TARVIK_SHOT_FOLDER: project.root,
      TARVIK_SHOT_FILE: 'app.js',
      TARVIK_SHOT_TOOL: tool,
      TARVIK_SHOT_POPUP: popup,
      // Nothing begins like this: the picture waits for suggestions for longer than autosave does.
      TARVIK_SHOT_TYPE: 'zzz',
    },
  });
  expect(await new Promise((resolve) => program.on('exit', resolve))).toBe(0);
  expect(readFileSync(picture).subarray(1, 4).toString()).toBe('PNG');
}

test('whoever takes a picture of the window finds everything as it was', async () => {
  const desk = makeDesk();
  const { place, home, profile, project, recent } = desk;
  // Each shell says that it has begun, and that it was asked something of git.
  const heard = join(place, 'heard');
  const note = (what: string) => `echo ${what} $$ >> '${heard}'`;
  writeFileSync(
    join(home, '.profile'),
    `case $- in *i*) ${note('began')}; git() { ${note('asked')}; command git "$@"; };; esac\n`,
  );
  await takePicture(desk, 'history', 'Terminal');

  expect(readFileSync(join(profile, 'recent-folders.json'), 'utf8')).toBe(recent);
  expect(project.git('status', '--short')).toBe(' M notes.txt');
  expect(existsSync(join(home, '.local/share/Trash'))).toBe(false);
  const shells = readFileSync(heard, 'utf8').trim().split('\n');
  const [first] = shells.filter((line) => line.startsWith('began')).map((line) => line.split(' ')[1]);
  const asked = shells.filter((line) => line.startsWith('asked')).map((line) => line.split(' ')[1]);
  // The first one came with the folder. In another place it may be somebody's agent.
  expect(asked).toHaveLength(2);
  expect(asked).not.toContain(first);
});

test.each(['commit-selected', 'suggest'])('a picture of "%s" leaves files and index as they were', async (popup) => {
  const desk = makeDesk();
  const { project, profile } = desk;
  writeFileSync(join(profile, 'settings.json'), JSON.stringify({ 'tarvik.autosave': 'off' }));
  // Chosen line by line, it could not be made again by choosing files.
  project.git('add', '--all');
  project.write('notes.txt', 'three\n');
  const state = () => [project.git('diff', '--cached'), project.git('diff'), project.read('app.js')];
  const before = state();
  await takePicture(desk, popup);
  expect(state()).toEqual(before);
});
