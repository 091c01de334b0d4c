import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startProgram } from './harness.ts';

/** Plays an agent that keeps the record of its process as the real one does, and waits. */
const AGENT = `#!${process.execPath}
const { mkdirSync, writeFileSync } = require('node:fs');
const folder = process.env.HOME + '/.claude/sessions';
mkdirSync(folder, { recursive: true });
const record = { pid: process.pid, sessionId: 'abc-1', cwd: process.cwd(), startedAt: Date.now(), updatedAt: Date.now() };
writeFileSync(folder + '/' + process.pid + '.json', JSON.stringify(record));
setInterval(() => {}, 1000);
`;

const reply = (id: string, model: string, input: number, output: number, speed = 'standard') =>
  `${JSON.stringify({
    type: 'assistant',
    timestamp: new Date().toISOString(),
    requestId: id,
    message: { id, model, usage: { input_tokens: input, output_tokens: output, speed } },
  })}\n`;

test('the status bar tells how full the agent in front is, and a click what agents cost', async () => {
  const program = await startProgram({
    env: { SHELL: '/bin/bash' },
    prepare: ({ home, profile }) => {
      const project = join(home, 'shop');
      mkdirSync(project);
      writeFileSync(join(project, 'claude'), AGENT, { mode: 0o755 });
      writeFileSync(join(profile, 'recent-folders.json'), JSON.stringify([project]));
      const folder = join(home, '.claude/projects', project.replace(/[^a-z0-9]/gi, '-'));
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, 'old.jsonl'), reply('m1', 'claude-opus-4-8', 1e6, 1e6, 'fast'));
      writeFileSync(join(folder, 'abc-1.jsonl'), reply('m2', 'claude-opus-4-6', 150_000, 2_000));
    },
  });
  const { page, home } = program;
  await page.locator('.project-row').click();
  await page.locator('[data-session]').click();
  await page.keyboard.type('./claude\n');
  const meter = page.getByTitle('AI usage');
  await expect.poll(() => meter.innerText()).toMatch(/Opus 4\.6\s+152K \/ 1M/);
  await meter.click();
  const figures = page.getByRole('dialog', { name: 'AI usage' });
  await expect.poll(() => figures.innerText()).toMatch(/Today\s+\$60\.80\s+7 days\s+\$60\.80\s+30 days\s+\$60\.80/);

  const folder = join(home, '.claude/projects', join(home, 'shop').replace(/[^a-z0-9]/gi, '-'));
  appendFileSync(join(folder, 'abc-1.jsonl'), reply('m3', 'claude-opus-4-6', 1e6, 1e6));
  await page.keyboard.press('Escape');
  await meter.click();
  await expect.poll(() => figures.innerText()).toContain('$90.80');

  await page.keyboard.press('Escape');
  await meter.click({ button: 'right' });
  await page.getByText('Show what’s left').click();
  await page.reload();
  await expect.poll(() => meter.innerText()).toContain('left');

  // In a narrow window a message stands beside it, not on it.
  await page.setViewportSize({ width: 340, height: 820 });
  await page.keyboard.press('Control+Shift+A');
  await page.keyboard.type('Toggle Autosave');
  await page.keyboard.press('Enter');
  const message = page.locator('.statusbar [role=status]');
  await message.getByText('Autosave off').waitFor();
  const [figure, words] = [await meter.boundingBox(), await message.boundingBox()];
  expect(figure!.x + figure!.width).toBeLessThanOrEqual(words!.x);
});
