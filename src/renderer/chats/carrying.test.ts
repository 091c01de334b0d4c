import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AGENTS } from '../../shared/agents.ts';
import { carryLine } from '../agents/launch-line.ts';
import { makeGroup } from '../panes/layout-tree.ts';
import { LAYOUT_KEY } from '../panes/stored-layout.ts';
import { newApp } from '../state/testing.ts';
import { SHELLS_KEY } from '../terminals/stored-shells.ts';
import { newRecord } from './chat-records.ts';

const MAIN = '/shop';
const LOGIN = '/shop-login';
const CHAT = '00000000-0000-4000-8000-00000000000c';
const SAID = '00000000-0000-4000-8000-000000000001';

beforeEach(() => {
  localStorage.clear();
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

type Running = { agent: string; agentPid: number | null };

/**
 * A launch with one chat and two worktrees.
 * @param stored the shells of the last launch, in the worktree
 */
function start(carried: string | null = null, stored: { agent: string; session: string | null }[] = []) {
  const items = stored.map((_, at) => ({ kind: 'terminal' as const, id: `old-${at}` }));
  const sections = { [MAIN]: { tree: makeGroup(), at: 2 }, [LOGIN]: { tree: makeGroup(items), at: 1 } };
  localStorage.setItem(LAYOUT_KEY, JSON.stringify({ sections }));
  const shells = stored.map((shell, at) => [`old-${at}`, { cwd: LOGIN, title: 'sh', ...shell }]);
  localStorage.setItem(SHELLS_KEY, JSON.stringify(Object.fromEntries(shells)));
  const record = { ...newRecord(CHAT, 1), session: SAID, worked: true, carried };
  localStorage.setItem('tarvik.chats', JSON.stringify([record]));

  /** What reached the machine, in its order. */
  const done: string[] = [];
  const slowly = async (what: string) => {
    await new Promise((resolve) => setTimeout(resolve, 500));
    done.push(what);
  };
  const running = new Map<string, Running>();
  const live: string[] = [];
  let count = 0;
  const app = newApp({
    agents: {
      installed: async () => ['claude', 'codex'],
      worktreeAgent: async () => true,
      claudeSessions: async (folder: string) => (folder === LOGIN ? [{ id: SAID, title: 'Login', live: false }] : []),
      claudeSession: async () => null,
      liveSessions: async () => live,
      isFree: async (session: string) => !live.includes(session),
      hasConversation: async (session: string) => session === SAID,
    },
    worktrees: { config: async () => ({ agent: 'claude' }) },
    chats: {
      root: async () => '/chats',
      list: async () => [CHAT],
      create: async () => (done.push('folder'), { ok: true, path: '/chats/x' }),
    },
    chatAgent: {
      stop: () => slowly('chat left').then(() => ({ ok: true })),
      history: async () => [],
      codexLatest: async () => null,
    },
    terminal: {
      activity: async () => [...running].map(([id, agent]) => ({ id, ...agent })),
      create: async (cwd: string, title: string) => ({ ok: true, session: { id: `new-${++count}`, cwd, title } }),
      write: (_: string, text: string) => done.push(text.trim()),
      end: () => slowly('shell left'),
    },
  });
  app.worktrees.rows = [MAIN, LOGIN].map((path) => ({ path, name: path, prunable: false }) as never);
  app.folder.workspace = { rootPath: MAIN } as never;
  const [main, login] = app.worktrees.rows;
  return { app, chat: app.chats.all[0]!, main: main!, login: login!, done, running, live };
}

const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test('what a chat has taken over no worktree resumes, neither by itself nor from its history', async () => {
  const { app, chat, login, done } = start(null, [{ agent: 'claude', session: SAID }]);
  await app.terminals.restoreShells(LOGIN);
  await wait(10_000);
  expect(await app.agents.openWorktreeAgent(LOGIN)).toBe(false);
  await app.agents.resumeClaudeSession(login, { id: SAID, title: 'Login' } as never);
  await wait(10_000);
  expect([done, app.chats.front]).toEqual([[], chat]);
  app.panes.leaveChat();
  await app.takeovers.intoChat(login, null);
  expect([done, app.chats.front]).toEqual([[], chat]);
});

test('a carried chat goes on where its worktree is, and not with the next in its folder', () => {
  const { app, chat } = start(LOGIN);
  app.worktrees.displaced.tell({ record: 'login', from: LOGIN, to: '/shop-signin', isGone: false });
  expect(chat.carried).toBe('/shop-signin');
  app.worktrees.replaced.tell('/shop-signin', '/gone');
  expect(chat.carried).toBe('/gone');
});

test('after a restart a carried chat waits for the shell that is about to go on, and is back once that has quit', async () => {
  const { app, chat, done, running } = start(LOGIN, [{ agent: 'claude', session: SAID }]);
  expect(await app.carrying.takeBack(chat)).toBe(false);
  const restored = app.terminals.restoreShells(LOGIN);
  for (let ms = 0; ms < 1_000; ms += 100) {
    await wait(100);
    expect(await app.carrying.takeBack(chat)).toBe(false);
  }
  await restored;
  expect(done).toEqual([`claude --resume ${SAID}`]);
  running.set('new-1', { agent: 'claude', agentPid: 7 });
  await wait(20_000);
  expect(await app.carrying.takeBack(chat)).toBe(false);
  // It has not told yet what it is in, and the next launch finds it all the same.
  expect(localStorage.getItem(SHELLS_KEY)).toContain(SAID);
  running.clear();
  await app.terminals.look();
  expect([await app.carrying.takeBack(chat), chat.carried]).toEqual([true, null]);
  // It can go on with what it did there.
  expect(chat.choices.folders).toEqual([LOGIN]);
});

test('an agent begins in the worktree when that of the chat has left, and its shell is there before the window is', async () => {
  const { app, chat, login, done } = start();
  app.agents.visited.add(async () => void done.push(`to a worktree with ${app.terminals.on(login).length}`));
  void app.carrying.continueIn(chat, login);
  await wait(100);
  // Nobody talks to it meanwhile, and it is begun once.
  await chat.send('Hello?', []);
  void app.carrying.continueIn(chat, login);
  await wait(5_000);
  // "Ask first" holds there too, whatever the person's own settings say.
  const line = `claude --resume ${SAID} --permission-mode default`;
  expect(done).toEqual(['chat left', 'to a worktree with 1', line]);
  expect(chat.carried).toBe(LOGIN);
});

test('who takes a chat to the checkout on screen stands in its shell there', async () => {
  const { app, chat, main } = start();
  app.sections.activeRoot = MAIN;
  app.chats.open(chat);
  void app.carrying.continueIn(chat, main);
  await wait(1_000);
  expect([app.chats.front, app.panes.activeTerminalId]).toEqual([null, 'new-1']);
});

test('a chat is there at once, and talks to nobody before the agent in the closed shell has left', async () => {
  const { app, chat, login, done, running } = start(LOGIN);
  const id = (await app.terminals.newTerminal({ root: LOGIN, cwd: LOGIN }))!;
  running.set(id, { agent: 'claude', agentPid: 7 });
  Object.assign(tarvik.agents, { claudeSession: async () => ({ id: SAID, cwd: LOGIN }) });
  Object.assign(tarvik.chatAgent, {
    history: async () => (done.push('read'), [{ kind: 'user', text: 'Before', images: 0 }]),
    send: async (_: string, text: string) => (done.push(text), { ok: true }),
  });
  await app.takeovers.intoChat(login, id);
  expect(app.notice.closeQuestion?.question.confirm).toBe('Continue in Chat');
  app.notice.answerCloseQuestion(true);
  await wait(100);
  expect([app.terminals.shells.length, app.chats.front]).toEqual([0, chat]);
  void chat.send('After', []);
  await wait(1_000);
  expect(done).toEqual(['folder', 'shell left', 'read', 'After']);
  expect(chat.thread.items).toMatchObject([{ text: 'Before' }, { text: 'After' }]);
});

test.each(['claude', 'codex'])(
  'a conversation that %s is about to go on with in a shell is taken from there',
  async (agent) => {
    const { app, login } = start(LOGIN, [{ agent, session: SAID }]);
    Object.assign(tarvik.agents, { claudeSessions: async () => [{ id: CHAT, title: 'Another one', live: false }] });
    const restored = app.terminals.restoreShells(LOGIN);
    await wait(100);
    await restored;
    await app.takeovers.intoChat(login, 'new-1');
    app.notice.answerCloseQuestion(true);
    await wait(1_000);
    expect([app.terminals.shells.length, app.chats.front?.session]).toEqual([0, SAID]);
  },
);

test.each([
  ['Claude Code goes on with another conversation there', { agent: 'claude', agentPid: 7 }],
  ['another Claude Code runs there', { agent: 'claude', agentPid: 8 }],
  ['Codex runs there', { agent: 'codex', agentPid: 9 }],
])('a carried chat is back when %s', async (_, next) => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  const { app, chat, login, running } = start();
  let session = SAID;
  Object.assign(tarvik.agents, { claudeSession: async () => ({ id: session, cwd: LOGIN }) });
  void app.carrying.continueIn(chat, login);
  await wait(1_000);
  running.set('new-1', { agent: 'claude', agentPid: 7 });
  await wait(10_000);
  expect(await app.carrying.takeBack(chat)).toBe(false);
  session = CHAT;
  running.set('new-1', next);
  await wait(10_000);
  expect(await app.carrying.takeBack(chat)).toBe(true);
});

test('a conversation that a shell behind a file is about to go on with is taken from there', async () => {
  const { app, chat, login } = start();
  chat.session = null;
  expect(await app.agents.openWorktreeAgent(LOGIN)).toBe(true);
  await app.takeovers.intoChat(login, null);
  expect(app.notice.closeQuestion?.question.confirm).toBe('Continue in Chat');
  app.notice.answerCloseQuestion(true);
  await wait(1_000);
  expect([app.terminals.shells.length, app.chats.front?.session]).toEqual([0, SAID]);
});

test('a conversation that was live elsewhere after a start is free as soon as it is left there', async () => {
  const { app, chat, login, live, done } = start(null, [{ agent: 'claude', session: SAID }]);
  chat.session = null;
  live.push(SAID);
  await app.terminals.restoreShells(LOGIN);
  await wait(3_000);
  expect(done).toEqual([]);
  live.pop();
  await app.agents.resumeClaudeSession(login, { id: SAID, title: 'Login' } as never);
  await wait(3_000);
  expect(done).toEqual([`claude --resume ${SAID}`]);
});

test('an agent does not begin in a conversation that another window has taken a moment ago', async () => {
  const { app, chat, done } = start();
  chat.session = null;
  Object.assign(tarvik.agents, { isFree: async () => false });
  expect(await app.agents.openWorktreeAgent(LOGIN)).toBe(true);
  await wait(3_000);
  expect([done, app.notice.statusMessage]).toEqual([[], 'That conversation is still open in another terminal.']);
  expect([app.terminals.shells[0]!.resuming, app.agents.claims.holds(SAID)]).toEqual([null, false]);
});

test('a conversation on its way is in its chat when the program of the shells fails', async () => {
  const { app, chat, login, running } = start();
  const fail = async () => {
    throw new Error('No answer.');
  };
  const { create } = tarvik.terminal;
  Object.assign(tarvik.terminal, { create: fail });
  await Promise.all([app.carrying.continueIn(chat, login).catch(() => {}), wait(1_000)]);
  expect([chat.carried, app.agents.claims.shellOf(SAID), app.agents.claims.holds(SAID)]).toEqual([null, null, false]);

  Object.assign(tarvik.terminal, { create, end: fail });
  chat.carryTo(LOGIN);
  const id = (await app.terminals.newTerminal({ root: LOGIN, cwd: LOGIN }))!;
  running.set(id, { agent: 'claude', agentPid: 7 });
  Object.assign(tarvik.agents, { claudeSession: async () => ({ id: SAID, cwd: LOGIN }) });
  const sent: string[] = [];
  Object.assign(tarvik.chatAgent, { send: async (_: string, text: string) => (sent.push(text), { ok: true }) });
  await app.takeovers.intoChat(login, id);
  app.notice.answerCloseQuestion(true);
  await wait(1_000);
  void chat.send('After', []);
  await wait(1_000);
  expect([sent, chat.isLoading]).toEqual([['After'], false]);
});

test('a chat whose agent never took a message has nothing to go on with: its worktree opens as any other', async () => {
  const { app, chat, login, done } = start();
  Object.assign(tarvik.agents, { hasConversation: async () => false });
  app.agents.visited.add(async () => void done.push('opened'));
  await app.carrying.continueIn(chat, login);
  expect([done, chat.carried]).toEqual([['opened'], null]);
  chat.hear([{ kind: 'thinking' }]);
  await app.carrying.continueIn(chat, login);
  expect([done, app.notice.isRefusal]).toEqual([['opened'], true]);
});

test('what cannot be carried says why, and stays as it was', async () => {
  const cases: [string, (place: ReturnType<typeof start>) => unknown][] = [
    [
      'No Claude conversation in /shop yet.',
      ({ app, main, running }) => {
        running.set('new-1', { agent: 'claude', agentPid: 7 });
        return app.terminals.newTerminal({ root: MAIN, cwd: MAIN }).then((id) => app.takeovers.intoChat(main, id));
      },
    ],
    // With nobody in front the other agent may have one.
    ['No Codex conversation in /shop yet.', ({ app, main }) => app.takeovers.intoChat(main, null)],
    [
      'That conversation is still open in another terminal.',
      ({ app, chat, login, live }) => {
        chat.session = null;
        live.push(SAID);
        return app.takeovers.intoChat(login, null);
      },
    ],
    [
      'The agent is still working. Try again when it stops.',
      async ({ app, login, running }) => {
        running.set('new-1', { agent: 'codex', agentPid: 7 });
        const id = await app.terminals.newTerminal({ root: LOGIN, cwd: LOGIN });
        const lines = ['• Working (3s • esc to interrupt)', '', '› '];
        Object.assign(tarvik.terminal, { screen: async () => ({ cols: 80, lines }) });
        Object.assign(tarvik.chatAgent, { codexLatest: async () => ({ chatId: null, session: SAID, title: '' }) });
        await app.takeovers.intoChat(login, id);
      },
    ],
    [
      'The agent still runs 1 shell in the background. Ask it to stop that first.',
      async ({ app, login, running }) => {
        running.set('new-1', { agent: 'claude', agentPid: 7 });
        const id = await app.terminals.newTerminal({ root: LOGIN, cwd: LOGIN });
        const lines = [
          '● Done',
          '',
          '─'.repeat(40),
          '❯ ',
          '─'.repeat(40),
          '  ⏸ manual mode on · 1 shell · ↓ to manage',
        ];
        Object.assign(tarvik.terminal, { screen: async () => ({ cols: 80, lines }) });
        await app.takeovers.intoChat(login, id);
      },
    ],
    [
      'Several Codex are open in /shop-login. Open the one that is to go on in a chat.',
      async ({ app, login, running }) => {
        Object.assign(tarvik.agents, { installed: async () => ['codex'] });
        for (const at of [1, 2]) {
          running.set(`new-${at}`, { agent: 'codex', agentPid: at });
          await app.terminals.newTerminal({ root: LOGIN, cwd: LOGIN });
        }
        await app.takeovers.intoChat(login, null);
      },
    ],
    [
      'The chat is still working. Try again when it stops.',
      ({ app, chat, login }) => {
        chat.hear([{ kind: 'thinking' }]);
        return app.carrying.continueIn(chat, login);
      },
    ],
    [
      '“npm run dev” still runs in the chat, and would end. Wait for it, or end it there.',
      ({ app, chat, login }) => {
        chat.hear([{ kind: 'jobs', jobs: [{ id: 'job', name: 'npm run dev' }] }]);
        return app.carrying.continueIn(chat, login);
      },
    ],
    [
      'That conversation is still open in another terminal.',
      ({ app, chat, login, live }) => {
        live.push(SAID);
        return app.carrying.continueIn(chat, login);
      },
    ],
    [
      '“Release” is still working. Try again when it stops.',
      ({ app, chat, login }) => {
        chat.name = 'Release';
        Object.assign(tarvik.chatAgent, {
          stop: async () => ({ ok: false, error: 'Another one works.', atWork: CHAT }),
        });
        return app.carrying.continueIn(chat, login);
      },
    ],
    [
      'Claude Code is not installed.',
      ({ app, chat, login }) => {
        Object.assign(tarvik.agents, { installed: async () => [] });
        return app.carrying.continueIn(chat, login);
      },
    ],
    [
      'No more processes.',
      ({ app, chat, login }) => {
        Object.assign(tarvik.terminal, { create: async () => ({ ok: false, error: 'No more processes.' }) });
        return app.carrying.continueIn(chat, login);
      },
    ],
  ];
  for (const [sentence, act] of cases) {
    localStorage.clear();
    const place = start();
    const acted = act(place);
    await wait(3_000);
    await acted;
    const { notice, chats, terminals } = place.app;
    expect([notice.statusMessage, notice.closeQuestion]).toEqual([sentence, null]);
    expect([chats.all, place.chat.carried, chats.front]).toEqual([[place.chat], null, null]);
    expect(place.done.filter((what) => what !== 'chat left')).toEqual([]);
    expect(terminals.shells.every(({ id }) => place.running.has(id))).toBe(true);
  }
});

test('a conversation that somebody takes up by hand in a shell leaves its chat', async () => {
  const { app, chat, done, running } = start();
  const id = (await app.terminals.newTerminal({ root: LOGIN, cwd: LOGIN }))!;
  running.set(id, { agent: 'claude', agentPid: 7 });
  Object.assign(tarvik.agents, { claudeSession: async () => ({ id: SAID, cwd: LOGIN }) });
  // What the chat's agent runs in the background would end with it.
  chat.hear([{ kind: 'jobs', jobs: [{ id: 'job', name: 'npm run dev' }] }]);
  await app.terminals.look();
  await wait(1_000);
  expect([chat.carried, done]).toEqual([null, []]);
  chat.hear([{ kind: 'jobs', jobs: [] }]);
  app.terminals.surveyed.tell(false);
  await wait(1_000);
  expect([chat.carried, app.carrying.placeOf(chat)?.shell, done]).toEqual([LOGIN, id, ['chat left']]);
});

test('a conversation with Codex that came from a chat goes back there, and not the newest one of the worktree', async () => {
  const { app, chat, login, running } = start(LOGIN);
  chat.agent = 'codex';
  const id = (await app.terminals.newTerminal({ root: LOGIN, cwd: LOGIN }))!;
  running.set(id, { agent: 'codex', agentPid: 7 });
  const other = (await app.terminals.newTerminal({ root: LOGIN, cwd: LOGIN }))!;
  running.set(other, { agent: 'codex', agentPid: 8 });
  Object.assign(tarvik.chatAgent, { codexLatest: async () => ({ chatId: null, session: CHAT, title: 'Another' }) });
  await app.takeovers.intoChat(login, id);
  app.notice.answerCloseQuestion(true);
  await wait(1_000);
  expect([app.chats.all, app.chats.front, chat.carried]).toEqual([[chat], chat, null]);
  expect(app.terminals.shells.map((shell) => shell.id)).toEqual([other]);
});

test.each<[string, { stays?: true; isUnwritten?: true }, string | null]>([
  ['is taken as it names it', {}, null],
  ['stays with it', { stays: true }, 'Codex is still there, and its tab stays.'],
  ['has none yet', { isUnwritten: true }, 'Codex has left no conversation there.'],
])('Codex alone knows which conversation it is in, and %s', async (_, { stays, isUnwritten }, refusal) => {
  const { app, login, running } = start();
  const ids: string[] = [];
  for (const agentPid of [7, 8]) {
    const id = (await app.terminals.newTerminal({ root: LOGIN, cwd: LOGIN }))!;
    running.set(id, { agent: 'codex', agentPid, agentReads: true } as never);
    ids.push(id);
  }
  // As the real one: somebody had begun to write, and Control+C takes that away first.
  let input = 'half a thought';
  const left = [
    `$ codex resume ${CHAT}`,
    'Disconnected from this task. Any run',
    'ning work continues.',
    'To reconnect, run:',
    `  codex resume ${SAID.slice(0, 21)}`,
    SAID.slice(21),
  ];
  const copied = vi.fn();
  Object.assign(tarvik.clipboard, { writeText: copied });
  Object.assign(tarvik.chatAgent, {
    codexThreads: async () => (isUnwritten ? [] : [{ chatId: '', session: SAID, title: 'Login' }]),
  });
  Object.assign(tarvik.terminal, {
    screen: async (id: string) => ({ cols: 36, lines: running.has(id) ? ['', `› ${input}`, '', '  gpt-5'] : left }),
    write(id: string, key: string) {
      expect([id, key]).toEqual([ids[0], '\x03']);
      if (input !== 'Ask Codex to do anything') input = 'Ask Codex to do anything';
      else if (!stays) running.delete(id);
    },
  });
  await app.takeovers.intoChat(login, ids[0]!);
  app.notice.answerCloseQuestion(true);
  await wait(20_000);
  const { front } = app.chats;
  const shells = app.terminals.shells.map(({ id }) => id);
  if (refusal) {
    expect([front, shells]).toEqual([null, ids]);
    expect(app.notice.statusMessage).toBe(`${refusal} What was being written is in the clipboard.`);
    expect(copied).toHaveBeenCalledWith('half a thought');
  } else {
    expect([front?.session, front?.draft.text, shells]).toEqual([SAID, 'half a thought', [ids[1]]]);
  }
});

test('the agent in the worktree works as the chat had it', () => {
  const choices = { model: 'opus[1m]', effort: 'high', mode: 'plan' } as const;
  const [claude, codex] = AGENTS.map((agent) => carryLine(agent, SAID, choices));
  expect(claude).toBe(`claude --resume ${SAID} --model 'opus[1m]' --effort high --permission-mode plan`);
  // Apart from the server of all other shells: that would keep the conversation when this one has ended.
  expect(codex).toBe(
    `codex -c thread_unload_delay_secs=0 resume ${SAID} -C . -m 'opus[1m]' -c model_reasoning_effort=high`,
  );
});
