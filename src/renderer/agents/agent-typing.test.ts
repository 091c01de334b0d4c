import { afterAll, expect, test, vi } from 'vitest';
import { openAgent } from '../../../scripts/selftest/agents/stage.js';
import type { AgentQuestion } from '../../shared/agent-screen.ts';
import { newApp } from '../state/testing.ts';
import { noteKeys } from '../terminals/sessions.ts';

/** Every agent that a test opened, by its shell. */
const agents = new Map<string, ReturnType<typeof openAgent>>();
afterAll(() => agents.forEach((agent) => agent.end()));

const bridge = {
  terminal: {
    list: async () => [],
    async screen(id: string) {
      await agents.get(id)!.answered();
      return agents.get(id)!.screen();
    },
    write: (id: string, text: string) => agents.get(id)!.write(text),
    async writeToReader(id: string, _: string, program: string) {
      const { ended, write } = agents.get(id)!;
      if (program && !ended) write(program);
      return ended;
    },
    activity: async () =>
      [...agents].map(([id, { ended }]) => ({ id, agent: ended ? '' : 'claude', agentReads: !ended })),
  },
};

async function withAgent(faults?: object) {
  const id = `term-${agents.size + 1}`;
  const agent = openAgent(faults);
  agents.set(id, agent);
  const app = newApp(bridge, [{ id, title: '', cwd: '/p' }]);
  app.terminals.shell(id)!.agent = 'claude';
  const says = (text: string) => vi.waitFor(() => expect(agent.screen().lines.join('\n')).toContain(text), 30_000);
  await says(faults && 'trust' in faults ? 'trust' : '❯');
  const ask = async (line: string): Promise<AgentQuestion> => {
    agent.write(`${line}\r`);
    return vi.waitFor(async () => {
      const question = await app.agentTyping.questionIn(id);
      expect(question).toBeDefined();
      return question!;
    }, 30_000);
  };
  return { id, agent, app, says, ask };
}

test.concurrent.each([
  ['ask Run it? Yes / No / Never', 2, 'Never'],
  ['pick Which? First / Second', 1, 'Second'],
  ['ask Run it? Yes / No', 0, 'Yes'],
])('of "%s" choice %i is taken', async (line, index, chosen) => {
  const { id, agent, app, ask, says } = await withAgent();
  const question = await ask(line);
  const answers = [0, 1].map(() => app.agentTyping.deliverAnswer(id, question, index));
  expect(await Promise.all(answers)).toEqual([
    { ok: true },
    { ok: false, message: 'An answer is already on its way.' },
  ]);
  await says(`You chose ${chosen}`);
  expect(agent.heard('chose')).toEqual([chosen]);
});

test.concurrent('a choice that takes words is only pointed at, and its shell has the keyboard', async () => {
  const { id, agent, app, ask } = await withAgent();
  const revealed = vi.spyOn(app.agents, 'revealAgentShell').mockResolvedValue();
  const question = await ask('ask Which? First / Tell Claude what to change');
  await app.agentTyping.answerAgent(id, question, 1);
  expect((await app.agentTyping.questionIn(id))?.selected).toBe(1);
  expect(agent.heard('chose')).toEqual([]);
  expect(revealed).toHaveBeenCalledWith(id, expect.any(Number));
});

test.concurrent(
  'a second click, while a busy agent still shows what was answered, does not answer its next question',
  async () => {
    const { id, agent, app, ask, says } = await withAgent();
    const question = await ask('ask Run it? Yes / No');
    const pressed: string[] = [];
    agents.set(id, { ...agent, write: (key: string) => pressed.push(key) });
    const answer = app.agentTyping.deliverAnswer(id, question, 0);
    await vi.waitFor(() => expect(pressed).toEqual(['\r']));
    await new Promise((resolve) => setTimeout(resolve));
    expect(await app.agentTyping.deliverAnswer(id, question, 0)).toMatchObject({ ok: false });
    agent.write('\r');
    await says('You chose Yes');
    expect(await answer).toEqual({ ok: true });
    expect(pressed).toEqual(['\r']);
  },
);

test.concurrent('nothing is pressed on another question, nor when the pointer does not get there', async () => {
  const { id, agent, app, ask } = await withAgent({ stuck: true });
  const question = await ask('ask Run it? Yes / No');
  const before = agent.heard('typed').length;
  const other = { ...question, body: ['Delete it?'] };
  expect(await app.agentTyping.deliverAnswer(id, other, 0)).toMatchObject({
    message: 'The agent is no longer asking that.',
  });
  expect(agent.heard('typed')).toHaveLength(before);
  expect(await app.agentTyping.deliverAnswer(id, question, 1)).toMatchObject({
    message: 'That choice could not be selected. Answer it in the terminal.',
  });
  expect(agent.heard('typed').slice(before).join('')).not.toContain('\r');
  expect(agent.heard('chose')).toEqual([]);
});

test.concurrent.each<[string, object, string, string | null]>([
  ['at once', {}, 'two\nlines', null],
  ['though its first Enters are lost', { lostEnters: 2 }, 'Look at this', null],
  ['after it was trusted', { trust: true }, 'Look at this', 'Yes, I trust this folder'],
  ['after a question that came between the text and its Enter', { interrupts: 1 }, 'Look at this', 'Later'],
])('a message is taken once: %s', async (_, faults, text, answer) => {
  const { id, agent, app } = await withAgent(faults);
  const handed = app.agentTyping.handToAgent(id, text, 60_000);
  if (answer) {
    const question = await vi.waitFor(async () => {
      const asked = await app.agentTyping.questionIn(id);
      expect(asked).toBeDefined();
      return asked!;
    }, 30_000);
    // Whoever hands over leaves it alone, however long nobody answers.
    await new Promise((resolve) => setTimeout(resolve, 1_500));
    expect(agent.heard('chose')).toEqual([]);
    const index = question.choices.findIndex(({ label }) => label === answer);
    await app.agentTyping.deliverAnswer(id, question, index);
  }
  expect(await handed).toBe('sent');
  await vi.waitFor(() => expect(agent.heard('took')).toEqual([text]), 30_000);
  await new Promise((resolve) => setTimeout(resolve, 1_500));
  expect(agent.heard('took')).toEqual([text]);
  expect(agent.heard('chose')).toEqual(answer ? [answer] : []);
});

test.concurrent('an answer to an agent that has crashed is no key for its shell', async () => {
  const { id, agent, app, ask } = await withAgent();
  const question = await ask('ask Delete it? Yes / No');
  const typed: string[] = [];
  agents.set(id, { ...agent, ended: true, write: (text: string) => typed.push(text) });
  for (const index of [0, 1]) {
    expect(await app.agentTyping.deliverAnswer(id, question, index)).toMatchObject({
      message: 'The agent there has ended.',
    });
  }
  expect(typed).toEqual([]);
});

test.concurrent('an agent that closes takes no message', async () => {
  const { id, app } = await withAgent({ trust: true });
  const handed = app.agentTyping.handToAgent(id, 'Hello', 100);
  expect(await handed).toBe('waiting');
  app.terminals.shells = [];
  await vi.waitFor(() => expect(app.notice.statusMessage).toMatch(/never got ready/), 30_000);
});

test.concurrent('a message for an agent that has quit is not typed at its shell’s prompt', async () => {
  const { id, agent, app } = await withAgent({ trust: true });
  const handed = app.agentTyping.handToAgent(id, 'touch trap', 60_000);
  const question = (await app.agentTyping.questionIn(id))!;
  await app.agentTyping.deliverAnswer(id, question, 0);
  await vi.waitFor(() => expect(agent.ended).toBe(true), 30_000);
  const typed: string[] = [];
  const prompt = { cols: 80, lines: ['~/shop', '❯'] };
  agents.set(id, { ...agent, screen: () => prompt, write: (text: string) => typed.push(text) });
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  app.terminals.shells = [];
  expect(await handed).toBe('gone');
  expect(typed).toEqual([]);
});

test.concurrent('a question that comes up on the way to a subagent gets no key', async () => {
  const { id, agent, app, says } = await withAgent();
  agent.write('delegate reviewer: Check the parser\r');
  await says('◯ reviewer');
  const question = { cols: 80, lines: [' Run it?', '', ' ❯ 1. Yes', '   2. No'] };
  const typed: string[] = [];
  let asks = false;
  agents.set(id, {
    ...agent,
    write: (text: string) => typed.push(text) && agent.write(text),
    screen() {
      if (asks) return question;
      const screen = agent.screen();
      asks = screen.lines.some((line) => /^❯ [⏺●◯]/.test(line));
      return screen;
    },
  });
  expect(await app.subagents.openSubagentInTerminal(id, null)).toBe(false);
  expect(typed).toEqual(['\x1b[B']);
  expect(app.notice.statusMessage).toMatch(/^The agent is asking something/);
});

test.concurrent('a subagent below another one is opened in its terminal, and left again', async () => {
  const { id, agent, app, says } = await withAgent();
  for (const line of ['delegate reviewer: Check the parser', 'delegate reviewer > helper: Look deeper']) {
    agent.write(`${line}\r`);
  }
  await says('(+1)');
  const step = (type: string, description: string) => ({
    description,
    name: null,
    type,
    started: Date.now(),
    ended: null,
  });
  const outer = step('reviewer', 'Check the parser');
  const inner = {
    ...step('helper', 'Look deeper'),
    id: 'b',
    parent: 'a',
    terminalId: id,
    depth: 1,
    ancestors: [outer],
  };
  app.subagents.running = new Map([[id, [inner]]]);
  expect(await app.subagents.openSubagentInTerminal(id, inner)).toBe(true);
  await says('Working on: Look deeper');
  await app.agentScreens.read();
  expect(app.subagents.showsSubagent(inner)).toBe(true);
  expect(await app.subagents.openSubagentInTerminal(id, null)).toBe(true);
  agent.write('ask Go on? Yes / No\r');
  await says('Go on?');
  expect(await app.subagents.openSubagentInTerminal(id, inner)).toBe(false);
  expect(agent.heard('chose')).toEqual([]);
});

test.concurrent('what somebody had begun to write stands in its row again, once, and goes on from there', async () => {
  const { id, agent, app, says } = await withAgent();
  app.unsentMessages.start();
  const message = 'Fix it\n\n- with tests ';
  app.terminals.restored.tell(id, { cwd: '/p', title: '', agent: null, session: null, message });
  for (const _ of [1, 2]) app.terminals.surveyed.tell(false);
  await says('- with tests');
  agent.write('and');
  noteKeys(id, 'and');
  await vi.waitFor(() => expect(app.terminals.shell(id)!.message).toBe(`${message}and`), 30_000);
  expect([agent.heard('typed').join(''), agent.heard('took')]).toEqual(['Fix it\x1b\r\x1b\r- with tests and', []]);

  // It is killed, and the next one there has them.
  agent.end();
  await vi.waitFor(() => expect(agent.ended).toBe(true));
  // Its shell writes behind them, and whoever types has not seen that yet.
  const { lines, ...rest } = agent.screen();
  agent.screen = () => ({ ...rest, lines: lines.map((line) => line.replace(/tests and.*/, 'tests andKilled')) });
  noteKeys(id, ' more');
  await vi.waitFor(() => expect(app.terminals.shell(id)!.agent).toBeNull());
  const next = openAgent();
  agents.set(id, next);
  await app.terminals.look();
  await vi.waitFor(() => expect(next.screen().lines.join('\n')).toContain('- with tests and'), 30_000);
  expect(next.screen().lines.join('\n')).not.toContain('Killed');
  expect(next.heard('took')).toEqual([]);
});

test.concurrent('a message waits for what somebody has begun to write there, and says so', async () => {
  const { id, agent, app } = await withAgent();
  agent.write('Half');
  noteKeys(id, 'Half');
  const handed = app.agentTyping.handToAgent(id, 'Hello', 60_000);
  await vi.waitFor(() => expect(app.notice.statusMessage).toMatch(/what you have begun to write/), 30_000);
  agent.write('\r');
  noteKeys(id, '\r');
  expect(await handed).toBe('sent');
  await vi.waitFor(() => expect(agent.heard('took')).toEqual(['Half', 'Hello']), 30_000);
});
