import { useBridge } from '../state/testing.ts';
import { mount, unmount } from 'svelte';
import { expect, test } from 'vitest';
import AgentsPage from './AgentsPage.svelte';

test('an agent is connected, or the page says why not and shows what is true', async () => {
  const states: Record<string, string> = { claude: 'off', codex: 'unavailable' };
  const asked: unknown[][] = [];
  let refusal: string | null = 'claude would not add Tarvik.';
  useBridge({
    agents: {
      worktreeAgent: async () => true,
      toolsStatus: async () =>
        Object.entries(states).map(([agentId, state]) => ({ agentId, name: `The ${agentId}`, state })),
      async setTools(id: string, on: boolean) {
        asked.push([id, on]);
        if (refusal !== null) return { ok: false, error: refusal };
        states[id] = on ? 'connected' : 'off';
        return { ok: true };
      },
    },
  });
  const page = mount(AgentsPage, { target: document.body });
  const rows = () =>
    [...document.querySelectorAll('.agent')].map((row) => row.textContent?.replace(/\s+/g, ' ').trim());
  const button = () => document.querySelector<HTMLButtonElement>('.agent button')!;
  const failure = () => document.querySelector('[role="alert"]')?.textContent?.trim();

  await expect.poll(() => rows()).toEqual(['The claude Not connected Connect', 'The codex Not installed']);
  button().click();
  await expect.poll(() => failure()).toBe(refusal);
  refusal = null;
  await expect.poll(() => button().disabled).toBe(false);
  button().click();
  await expect.poll(() => rows()[0]).toBe('The claude Connected Disconnect');
  expect([failure(), asked]).toEqual([
    undefined,
    [
      ['claude', true],
      ['claude', true],
    ],
  ]);
  await unmount(page);
});
