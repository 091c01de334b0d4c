import { spawn } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startProgram } from './harness.ts';

const DAEMON = 'org.gradle.launcher.daemon.bootstrap.GradleDaemon';
/** Looks to the system like an idle build daemon, and says its process id. */
const IDLE = 'console.log(process.pid); setInterval(() => {}, 1000)';

const lives = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test('what a build leaves behind is listed, stopped from there, and goes when Tarvik quits', async () => {
  const theirs = spawn(process.execPath, ['-e', IDLE, '--', DAEMON, '8.7'], { argv0: 'java', stdio: 'ignore' });
  onTestFinished(() => void theirs.kill());
  const program = await startProgram({
    env: { SHELL: '/bin/bash' },
    prepare: ({ home, profile }) => {
      const project = join(home, 'shop');
      mkdirSync(project);
      const daemon = `exec -a java "${process.execPath}" -e '${IDLE}' -- ${DAEMON}`;
      // As the real one does, it waits for the build and then leaves the daemons behind, idle in folders of their own.
      const waits = "setInterval(() => fs.existsSync('building') || process.exit(), 50)";
      const client = `exec -a java "${process.execPath}" -e "${waits}" -- org.gradle.wrapper.GradleWrapperMain\n`;
      writeFileSync(join(project, 'building'), '');
      writeFileSync(
        join(project, 'gradlew'),
        `#!/bin/bash\nfor version in 8.7 8.8; do (mkdir -p daemon/$version; cd daemon/$version; ${daemon} $version >>../../pids </dev/null &); done\n${client}`,
        { mode: 0o755 },
      );
      writeFileSync(join(profile, 'recent-folders.json'), JSON.stringify([project]));
    },
  });
  const { page, home } = program;
  await page.locator('.project-row').click();
  await page.locator('[data-session]').click();
  await page.keyboard.type('./gradlew build\n');
  const pids = () => readFileSync(join(home, 'shop/pids'), 'utf8').trim().split('\n').map(Number);
  await expect.poll(() => pids().length).toBe(2);
  onTestFinished(() => pids().forEach((pid) => lives(pid) && process.kill(pid)));

  const holding = page.getByTitle('What the last build is still holding');
  await holding.waitFor();
  rmSync(join(home, 'shop/building'));
  await holding.click();
  const menu = page.getByRole('menu', { name: 'Build processes' });
  await expect.poll(() => menu.getByText('not Tarvik’s').count()).toBeGreaterThan(0);
  // A click would do nothing while the launcher's row goes, and others move up.
  await menu.getByRole('button', { name: 'Stop', exact: true }).first().press('Enter');
  await expect.poll(() => pids().filter(lives).length).toBe(1);

  await program.quit();
  // The system may take a moment to forget what has ended.
  await expect.poll(() => pids().filter(lives).length).toBe(0);
  expect(lives(theirs.pid!)).toBe(true);
});
