import { EventEmitter, once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { Dialogs } from './dialogs.ts';

const server = { upgrade() {}, origin: () => 'http://dialogs' };
const move = { message: 'Move?', buttons: ['Move', 'Not Now'], standard: 0, cancel: 1 };

/** A page that is asked to show dialogs, and may go. */
function somePage() {
  const asked: string[] = [];
  let leave = () => {};
  const whenGone = (gone: () => void) => void (leave = gone);
  return { asked, whenGone, leave: () => leave(), ask: async (duty: string) => void asked.push(duty) };
}

/** A window whose page can change. */
function open() {
  const window = Object.assign(new EventEmitter(), { page: null as ReturnType<typeof somePage> | null });
  const page = () => window.page as never;
  const opened = () => once(window, 'opened');
  const dialogs = new Dialogs(server as never, page, () => false, opened(), opened);
  const show = (page = somePage()) => {
    window.page = page;
    window.emit('opened');
    return page;
  };
  const leave = () => {
    const { page } = window;
    window.page = null;
    page!.leave();
  };
  return { dialogs, show, leave };
}

const waits = (answer: Promise<unknown>) => Promise.race([answer, sleep(50, 'waits')]);

test('a question that comes before the window can show it waits for the window', async () => {
  const { dialogs, show } = open();
  expect(await waits(dialogs.message(move))).toBe('waits');
  const page = show();
  await expect.poll(() => page.asked).toEqual(['showDialogs']);
});

test('a window that is loaded anew has not answered what an agent asks, and is asked again', async () => {
  const { dialogs, show, leave } = open();
  const answer = dialogs.message({ ...move, unasked: true });
  for (let times = 0; times < 2; times++) {
    const page = show();
    await expect.poll(() => page.asked).toContain('showDialogs');
    leave();
    expect(await waits(answer)).toBe('waits');
  }
  const last = show();
  await expect.poll(() => last.asked).toContain('showDialogs');
});

test('what a person wanted a while ago waits until they rest, and goes with their page', async () => {
  const { dialogs, show, leave } = open();
  const answer = dialogs.message({ ...move, unasked: 'late' });
  const page = show();
  await expect.poll(() => page.asked).toEqual(['keyboardRests', 'showDialogs']);
  leave();
  expect(await answer).toBe(move.cancel);
});
