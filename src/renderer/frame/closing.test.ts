import { expect, test, vi } from 'vitest';
import { writeText } from '../state/storage.ts';
import { newApp } from '../state/testing.ts';

test('the window closes over nothing that is at work, unless a yes has just named it', async () => {
  const running: Record<string, string | null> = { idle: null, busy: null };
  let tasks: { id: string; name: string }[] = [];
  const close = vi.fn();
  const app = newApp(
    {
      terminal: { activity: async () => Object.entries(running).map(([id, atWork]) => ({ id, atWork, agent: '' })) },
      atWork: async () => tasks,
      window: { close, stay: () => {} },
    },
    Object.keys(running).map((id) => ({ id, title: id, cwd: '/a' })),
  );
  const asked = () => app.notice.closeQuestion?.question.detail;
  expect([await app.closing.prepare('window'), asked()]).toEqual([true, undefined]);

  // Begun since the last look.
  running.busy = 'deploy.sh';
  tasks = [{ id: 'upload', name: 'upload' }];
  expect(await app.closing.prepare('window')).toBe(false);
  expect(asked()).toMatch(/^deploy.sh and upload are still running/);
  app.notice.answerCloseQuestion(false);
  expect([await app.closing.prepare('window'), close.mock.calls]).toEqual([false, []]);
  app.notice.answerCloseQuestion(true);
  expect(close).toHaveBeenCalledOnce();
  expect(await app.closing.prepare('window')).toBe(true);
  // That yes is used up, and was never about what came later.
  expect(await app.closing.prepare('window')).toBe(false);
  app.notice.answerCloseQuestion(true);
  running.idle = 'vim';
  expect(await app.closing.prepare('window')).toBe(false);
  running.idle = 'deploy.sh';
  tasks = [{ id: 'run', name: 'A build' }];
  await app.closing.prepare('window');
  expect(asked()).toMatch(/^deploy.sh \(2\) and a build are still running/);
});

test('what no disk takes is lost only to somebody who was asked, and not once there is room again', async () => {
  let isFull = true;
  const close = vi.fn();
  const keeper = { refusal: async () => (isFull ? 'the disk is full.' : null) };
  const app = newApp({
    keeper,
    terminal: { activity: async () => [] },
    atWork: async () => [],
    window: { close, stay: () => {} },
  });
  writeText('tarvik.chats.draft.a', 'half a');
  expect(await app.closing.prepare('page')).toBe(true);
  expect(await app.closing.prepare('program')).toBe(false);
  expect(app.notice.closeQuestion?.question.detail).toBe('What you are writing will be lost: the disk is full.');
  app.notice.answerCloseQuestion(false);
  expect([await app.closing.prepare('window'), close.mock.calls]).toEqual([false, []]);
  app.notice.answerCloseQuestion(true);
  expect(close).toHaveBeenCalledOnce();
  expect(await app.closing.prepare('window')).toBe(true);

  isFull = false;
  writeText('tarvik.chats.draft.a', 'half a sentence');
  const next = newApp({ keeper, terminal: { activity: async () => [] }, atWork: async () => [] });
  expect(await next.closing.prepare('window')).toBe(true);
});
