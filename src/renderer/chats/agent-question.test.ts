import '../components/testing.ts';
import { flushSync, mount, unmount } from 'svelte';
import { expect, test, vi } from 'vitest';
import AgentQuestion from './AgentQuestion.svelte';

test('what was picked is there when one comes back from another chat', async () => {
  const asked = (question: string, ...labels: string[]) => ({ question, options: labels.map((label) => ({ label })) });
  const input = { questions: [asked('Which colour?', 'Red', 'Blue'), asked('Which size?', 'Small', 'Large')] };
  const question = { request: 'a', tool: 'AskUserQuestion', input, description: null, acceptEdits: false, places: [] };
  const onanswer = vi.fn();
  const press = (label: string) => {
    [...document.querySelectorAll('button')].find((button) => button.textContent!.trim() === label)!.click();
    flushSync();
  };
  const show = () => mount(AgentQuestion, { target: document.body, props: { question, onanswer } });
  const before = show();
  press('Blue');
  await unmount(before);
  const after = show();
  press('Small');
  press('Answer');
  expect(onanswer.mock.lastCall![0].input.answers).toEqual({ 'Which colour?': 'Blue', 'Which size?': 'Small' });
  await unmount(after);
});

test.each([
  ['Write', { file_path: 'a', content: 'b' }, 1],
  // As the agent's own mode does, it would agree to `rm -rf` too.
  ['Bash', { command: 'touch a' }, 0],
])(
  'below %s one may agree to all edits only if it writes files, and reads what that means',
  async (tool, input, buttons) => {
    const question = { request: 'a', tool, input, description: null, acceptEdits: true, places: [] };
    const card = mount(AgentQuestion, { target: document.body, props: { question, onanswer: vi.fn() } });
    const all = [...document.querySelectorAll('button')].filter(
      ({ textContent }) => textContent.trim() === 'Allow all edits',
    );
    expect(all).toHaveLength(buttons);
    expect(/moves and deletes files/.test(document.body.textContent)).toBe(buttons > 0);
    await unmount(card);
  },
);
