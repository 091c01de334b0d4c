import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { TarvikBridge } from '../../src/shared/channels.ts';
import type { TaskBatch } from '../../src/shared/runs.ts';
import { startProgram } from './harness.ts';

declare const tarvik: TarvikBridge;

test('a task of the open folder runs, is heard and is stopped through the page', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-tasks-'));
  mkdirSync(folder, { recursive: true });
  writeFileSync(
    join(folder, 'package.json'),
    JSON.stringify({ scripts: { build: 'true', serve: 'echo up; sleep 60' } }),
  );
  const { page } = await startProgram();
  const heard = await page.evaluate(async (folder) => {
    const said: TaskBatch[] = [];
    tarvik.onTaskBatch((batch) => void said.push(batch));
    const until = async (done: () => boolean) => {
      while (!done()) await new Promise((resolve) => setTimeout(resolve, 20));
    };
    const text = () => said.flatMap((batch) => batch.output.map((each) => each.chunk)).join('');
    await tarvik.openFolder(folder);
    const tasks = await tarvik.getTasks();
    const [build, serve] = ['npm run build', 'npm run serve'].map((line) =>
      tasks.find((task) => task.description === line)!,
    );
    const started = [
      await tarvik.runTask(build!.id),
      await tarvik.runTask(serve!.id),
      await tarvik.runTask('worktree:x:a'),
    ];
    await until(() => /^up$/m.test(text()));
    await tarvik.cancelTask(serve!.id);
    await until(() => said.flatMap((batch) => batch.exits).length === 2);
    return { started, text: text(), exits: said.flatMap((batch) => batch.exits) };
  }, folder);
  expect(heard.started).toEqual([{ ok: true }, { ok: true }, { ok: false, error: 'That task no longer exists.' }]);
  expect(heard.text).toContain('npm run build\n');
  expect(heard.text).toContain('> true');
  expect(heard.exits).toContainEqual({ taskId: './node/build', code: 0, cancelled: false });
  expect(heard.exits).toContainEqual({ taskId: './node/serve', code: null, cancelled: true });
});
