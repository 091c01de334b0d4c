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
