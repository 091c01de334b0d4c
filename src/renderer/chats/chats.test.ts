import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { readText } from '../state/storage.ts';
import { newApp } from '../state/testing.ts';
import { inOrder, matchFolders, newRecord, parseChats, withinLimit } from './chat-records.ts';

const id = (digit: number) => `${digit}`.repeat(8) + '-0000-4000-8000-000000000000';

beforeEach(() => localStorage.clear());

test('a stored list is read field by field', () => {
  const good = {
    id: id(1),
    name: ' Plan ',
    agent: 'odd',
    created: 5,
    used: 3,
    session: id(2).toUpperCase(),
    pinned: 1,
  };
  const [chat, ...others] = parseChats([good, { ...good, name: 'Again' }, { id: 'x' }, null]);
  expect(others).toEqual([]);
  expect(chat).toMatchObject({ name: 'Plan', agent: 'claude', used: 5, session: id(2).toUpperCase(), pinned: false });
  expect(parseChats({ id: id(1) })).toEqual([]);
});

test('folders decide which chats there are; with too many of them the rows that exist stay', () => {
  const row = (id: string) => newRecord(id, 1);
  const rows = [row(id(3)), row(id(1))];
  expect(matchFolders(rows, [id(4), 'notes', id(1), id(2)], row).map((chat) => chat.id)).toEqual([id(1), id(2), id(4)]);
  const many = Array.from({ length: 300 }, (_, at) => `${at}`.padStart(8, '0') + id(1).slice(8));
  const all = matchFolders(rows, [...many, id(1), id(3)], row);
  expect(all).toHaveLength(200);
  expect(all.slice(0, 2)).toEqual(rows);
});

test('pinned ones come first, then the latest', () => {
  const chats = [
    { name: 'a', pinned: false, used: 2, created: 1 },
    { name: 'b', pinned: false, used: 2, created: 1 },
    { name: 'c', pinned: false, used: 2, created: 2 },
    { name: 'd', pinned: true, used: 1, created: 1 },
  ];
  expect(
    inOrder(chats)
      .map(({ name }) => name)
      .join(''),
  ).toBe('dcba');
});

test('the 201st chat takes the place of the one that nobody has used for longest', () => {
  const many = Array.from({ length: 201 }, (_, at) => ({ pinned: at === 0, used: at === 1 ? 500 : at, created: at }));
  expect(many.filter((row) => !withinLimit(many).includes(row))).toEqual([many[2]]);
});

/** A store that has one chat, with what its main process answers. */
async function withChat(
  chatAgent: Record<string, unknown>,
  chats: Record<string, unknown> = {},
  claudeSessions: () => Promise<unknown[]> = async () => [],
) {
  localStorage.setItem('tarvik.chats', JSON.stringify([{ ...newRecord(id(1), 1), session: id(2) }]));
  const app = newApp({
    chats: { list: async () => [id(1)], root: async () => '/chats', ...chats },
    chatAgent,
    agents: { claudeSessions },
  });
  await app.chats.load();
  return { app, chat: app.chats.all[0]! };
}

test('a message that cannot be sent says why, and is there to be sent again', async () => {
  const history = vi.fn(async () => [{ kind: 'user', text: 'Before', images: 0 }]);
  const { app, chat } = await withChat({
    history,
    send: async () => ({ ok: false, error: 'Claude Code is not installed.' }),
  });
  const sent = chat.send(' Now ', []);
  // Whoever closes the window now is asked.
  expect(app.chats.atWork).toEqual(['Claude Code']);
  expect(chat.thread).toMatchObject({ busy: true, items: [{ text: 'Now' }] });
  await sent;
  expect(chat.thread.items.map((item) => 'text' in item && item.text)).toEqual([
    'Before',
    'Now',
    'Claude Code is not installed.',
  ]);
  expect(chat.thread.busy).toBe(false);
  expect(app.chats.atWork).toEqual([]);
  expect(chat.draft.text).toBe(' Now ');
  await chat.load();
  expect(history).toHaveBeenCalledOnce();
});

test('a turn that goes on in a worktree is not said to have been stopped', async () => {
  const { chat } = await withChat({ history: async () => [{ kind: 'done', error: null, stopped: true }] });
  chat.carried = '/shop-login';
  await chat.load();
  expect(chat.thread.items).toEqual([]);
  chat.carried = null;
  await chat.reload();
  expect(chat.thread.items).toMatchObject([{ text: 'Stopped' }]);
});

test('what was said before comes with the first message that Codex takes once it is back, and comes once', async () => {
  const said: string[] = [];
  let isBack = false;
  const { chat } = await withChat({
    history: async () => (isBack ? ['Before', ...said] : []).map((text) => ({ kind: 'user', text, images: 0 })),
    send: async (_: string, text: string) => {
      if (!isBack) return { ok: false, error: 'Codex is not installed, or would not start.' };
      said.push(text);
      return { ok: true, session: id(2) };
    },
  });
  chat.agent = 'codex';
  const told = () => chat.thread.items.flatMap((item) => (item.kind === 'user' ? item.text : []));
  await chat.load();
  await chat.send('Lost', []);
  expect([told(), chat.isUntold]).toEqual([['Lost'], true]);
  isBack = true;
  for (const text of ['One', 'Two']) {
    await chat.send(text, []);
    chat.hear([{ kind: 'done', error: null, stopped: false }]);
    await chat.load();
  }
  expect([told(), chat.isUntold]).toEqual([['Before', 'Lost', 'One', 'Two'], false]);
});

test('what a page has sent is in the talk or in the field of the next one, once', async () => {
  const sending = vi.fn((_: string, __: string, ___: { id: string }) => new Promise(() => {}));
  const { chat } = await withChat({ history: async () => [], send: sending });
  const ids: string[] = [];
  const picture = (name: string) => {
    const data = btoa(name);
    return { id: name, mediaType: 'image/png', data, url: `data:image/png;base64,${data}` } as const;
  };
  for (const text of ['Lost', 'Written', 'On its way']) {
    void chat.send(text, [picture(text)]);
    await vi.waitFor(() => expect(sending).toHaveBeenCalledTimes(ids.length + 1));
    ids.push(sending.mock.lastCall![2].id);
  }
  chat.draft = { text: 'And more', pictures: [picture('More')] };

  let said: object[] = [
    { kind: 'user', text: 'Written', images: 0, id: ids[1] },
    { kind: 'user', text: 'On its way', images: 0, id: ids[2], coming: true },
  ];
  const { chat: next } = await withChat({ history: async () => said });
  await vi.waitFor(() => expect(next.draft.text).toBe('Lost\nAnd more'));
  expect(next.draft.pictures).toEqual([picture('Lost'), picture('More')]);
  expect(next.thread).toMatchObject({ busy: true, items: [{ text: 'Written' }, { text: 'On its way' }] });
  said = [];
  next.hear([{ kind: 'done', error: 'Claude Code is not installed.', stopped: false }]);
  await vi.waitFor(() => expect(next.draft.text).toBe('On its way\nLost\nAnd more'));
  const { chat: last } = await withChat({ history: async () => said });
  expect([last.hasUnsure, last.draft.text]).toEqual([false, 'On its way\nLost\nAnd more']);
  expect(last.draft.pictures.map(({ id }) => id)).toEqual(['On its way', 'Lost', 'More']);
});

test('a message is kept until its agent has written it down, stopped or one of several in a turn', async () => {
  const said: object[] = [];
  const { chat } = await withChat({ history: async () => said, send: async () => ({ ok: true }) });
  const kept = () => readText(`tarvik.chats.sent.${chat.id}`);
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  for (const isWritten of [false, true]) {
    await chat.send('Stop', []);
    if (isWritten) said.push({ kind: 'user', text: 'Stop', images: 0, id: JSON.parse(kept()!).at(-1).id });
    chat.hear([{ kind: 'done', error: null, stopped: true }]);
    await vi.advanceTimersByTimeAsync(20_000);
    expect(JSON.parse(kept()!)).toHaveLength(1);
  }
  for (const text of ['One', 'Two']) await chat.send(text, []);
  const ids = JSON.parse(kept()!).map(({ id }: { id: string }) => id);
  said.push(...ids.map((id: string, at: number) => ({ kind: 'user', text: '', images: 0, id, coming: at === 0 })));
  chat.hear([{ kind: 'done', error: null, stopped: false }]);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(JSON.parse(kept()!)).toMatchObject([{ id: ids[0] }]);
});

test('nothing that an agent runs in the background ends without a yes', async () => {
  const asked: unknown[] = [];
  const ends = { jobs: ['npm run dev'], folders: ['/a/site'] };
  const send = async (_: string, text: string, { folders, anyway }: any) => {
    asked.push([text, folders, anyway]);
    return anyway || folders.length > 0 ? { ok: true } : { ok: false, error: 'That would end it.', ends };
  };
  const { app, chat } = await withChat({ send, history: async () => [] });
  chat.hear([{ kind: 'jobs', jobs: [{ id: 'job', name: 'npm run dev' }] }]);
  expect(app.chats.atWork).toEqual(['npm run dev']);
  const question = { message: 'Close?', detail: '', confirm: 'Close' };
  const answer = async (text: string, yes: boolean | null) => {
    const sent = chat.send(text, []);
    await vi.waitFor(() => expect(app.notice.closeQuestion?.question.detail).toContain('npm run dev'));
    // Null: another question comes up over it.
    if (yes === null) app.notice.ask({ question, agents: [], close: () => {} });
    else app.notice.answerCloseQuestion(yes);
    await sent;
  };
  await answer('One', true);
  for (const no of [false, null]) {
    await answer('Two', no);
    // The folder stays, and the words can be sent again.
    expect([chat.choices.folders, chat.draft.text]).toEqual([['/a/site'], 'Two']);
    chat.removeFolder('/a/site');
    chat.draft = { text: '', pictures: [] };
  }
  chat.choices = { ...chat.choices, folders: ['/a/site'] };
  await chat.send('Two', []);
  expect(asked).toEqual([
    ['One', [], false],
    ['One', [], true],
    ['Two', [], false],
    ['Two', [], false],
    ['Two', ['/a/site'], false],
  ]);
});

test('nor is one lost with which an agent could not begin', async () => {
  const { chat } = await withChat({ history: async () => [], send: async () => ({ ok: true }) });
  const exit = { kind: 'exit', error: "unknown option '--verbose'" } as const;
  const taken = { kind: 'session', session: id(2), model: null, mode: null } as const;
  await chat.send('Too early', []);
  chat.hear([{ kind: 'delay', reason: 'It is busy.' }, exit]);
  expect(chat.draft.text).toBe('Too early');
  chat.draft = { text: '', pictures: [] };
  await chat.send('Taken', []);
  chat.hear([taken, exit]);
  expect(chat.draft.text).toBe('');
});

test('a chat shows how its agent says that it goes about it', async () => {
  const { chat } = await withChat({});
  const told = (mode: string) => chat.hear([{ kind: 'session', session: id(2), model: 'gpt-5-mini', mode }]);
  chat.setMode('plan');
  told('default');
  expect(chat.choices.mode).toBe('default');
  told('bypassPermissions');
  expect([chat.choices.mode, chat.record.model]).toEqual(['default', null]);
  // Codex repeats what it was told with the last message, and uses a model of its own settings.
  chat.agent = 'codex';
  chat.setMode('plan');
  told('default');
  expect([chat.choices, chat.record]).toMatchObject([{ mode: 'plan', model: null }, { model: 'gpt-5-mini' }]);
  expect(chat.thread.items).toEqual([]);
  chat.hear([{ kind: 'thinking' }]);
  chat.setMode('default');
  expect(chat.thread.items).toMatchObject([{ text: expect.stringContaining('from your next message on') }]);
});

test('a chat keeps what was said before "/clear", also for other windows', async () => {
  const said: Record<string, string> = { [id(2)]: 'Before', [id(3)]: 'After' };
  const history = async (_: string, session: string) => [{ kind: 'user', text: said[session], images: 0 }];
  const { chat } = await withChat({ history });
  const { chat: elsewhere } = await withChat({ history });
  const texts = ({ thread }: typeof chat) => thread.items.map((item) => 'text' in item && item.text);
  await Promise.all([chat.load(), elsewhere.load()]);
  chat.hear([{ kind: 'session', session: id(3), model: null, mode: null }]);
  expect(chat.record).toMatchObject({ session: id(3), earlier: [id(2)] });
  // This page has only just opened, and missed what was said since.
  await vi.waitFor(() => expect(texts(chat)).toEqual(['Before', 'After']));

  elsewhere.follow(chat.record);
  await elsewhere.reload();
  expect(texts(elsewhere)).toEqual(['Before', 'After']);
  chat.follow({ ...chat.record, session: id(2), earlier: [] });
  expect(chat.session).toBe(id(3));
});

test('a second "Stop" ends a turn of which nobody tells the end, and nothing else without a yes', async () => {
  const asked: unknown[] = [];
  const { app, chat } = await withChat({
    interrupt: () => asked.push('interrupt'),
    stop: async (_: string, anyway: boolean) => {
      asked.push(anyway);
      return anyway || chat.agent === 'claude' ? { ok: true } : { ok: false, error: 'At work.', atWork: id(1) };
    },
  });
  const now = vi.spyOn(performance, 'now');
  const stopTwice = () => {
    chat.hear([{ kind: 'thinking' }]);
    for (const time of [0, 3_001]) {
      now.mockReturnValue(time);
      chat.stop();
    }
  };
  const isOver = () => vi.waitFor(() => expect(chat.thread.busy).toBe(false));
  const question = (about: string) =>
    vi.waitFor(() => expect(app.notice.closeQuestion?.question.detail).toContain(about));

  stopTwice();
  await isOver();
  expect(chat.thread.items).toMatchObject([{ text: 'Stopped' }]);
  expect(asked.splice(0)).toEqual(['interrupt', false]);

  chat.hear([{ kind: 'jobs', jobs: [{ id: 'job', name: 'npm run dev' }] }]);
  stopTwice();
  await question('npm run dev');
  app.notice.answerCloseQuestion(false);
  expect([chat.thread.busy, asked.splice(0)]).toEqual([true, ['interrupt']]);
  chat.hear([{ kind: 'exit', error: null }]);

  chat.agent = 'codex';
  stopTwice();
  await question('“Untitled”');
  app.notice.answerCloseQuestion(true);
  await isOver();
  expect(asked).toEqual(['interrupt', false, true]);
  now.mockRestore();
});

test('a conversation that is read twice at a time stands there once', async () => {
  const history = vi.fn(async () => [{ kind: 'user', text: 'Before', images: 0 }]);
  const { chat } = await withChat({ history });
  await Promise.all([chat.reload(), chat.reload()]);
  expect(history).toHaveBeenCalledTimes(2);
  expect(chat.thread.items).toMatchObject([{ text: 'Before' }]);
});

test('a first chat is with the agent that is there, also when it was installed only now', async () => {
  const { app } = await withChat({}, { create: async () => ({ ok: true, path: '/chats/a' }) });
  const looks = [[], [], ['codex']];
  Object.assign(tarvik.agents, { installed: async () => looks.shift() ?? ['codex'] });
  await app.agents.refreshInstalledAgents();
  await app.chats.create();
  expect(app.chats.all.at(-1)).toMatchObject({ agent: 'codex' });
  expect(app.notice.statusMessage).toBe('');
});

test('half a message that has no chat to go to is in the clipboard', async () => {
  const { app } = await withChat({}, { create: async () => ({ ok: false, error: 'The disk is full.' }) });
  const copied: string[] = [];
  Object.assign(tarvik, { clipboard: { writeText: (text: string) => copied.push(text) } });
  const leave = vi.fn();
  const conversation = {
    agent: 'codex',
    session: id(9),
    title: 'Plan',
    folder: '/a',
    draft: 'half a thought',
  } as const;
  await app.chats.takeOver(conversation, leave);
  expect(copied).toEqual(['half a thought']);
  expect(app.notice.statusMessage).toBe('The disk is full. What was being written is in the clipboard.');
  expect(leave).not.toHaveBeenCalled();
});

test('chats that cannot be listed stay, and one whose folder stays does too', async () => {
  const failed = async () => {
    throw new Error('No disk');
  };
  const { app } = await withChat({}, { list: failed });
  expect(app.chats).toMatchObject({ all: [{ id: id(1) }], root: '/chats' });

  const { app: other, chat } = await withChat({}, { remove: async () => ({ ok: false, error: 'It is in use.' }) });
  other.chats.askToDelete(chat);
  other.notice.answerCloseQuestion(true);
  await vi.waitFor(() => expect(other.notice.statusMessage).toBe('It is in use.'));
  expect(other.chats.all).toEqual([chat]);
});

test('what another window writes down is not lost with the next word from here', async () => {
  const { app, chat } = await withChat({});
  const others = [{ ...chat.record, name: 'Plan' }, newRecord(id(3), 2)];
  app.chats.start();
  localStorage.setItem('tarvik.chats', JSON.stringify(others));
  dispatchEvent(new StorageEvent('storage', { key: 'tarvik.chats' }));
  expect(app.chats.all[0]).toBe(chat);
  app.chats.pin(chat, true);
  const stored = JSON.parse(localStorage.getItem('tarvik.chats')!);
  expect(stored).toMatchObject([{ name: 'Plan', pinned: true }, { id: id(3) }]);
});

test('a window that knows only the folders of chats finds what was said in them', async () => {
  // This one was empty when the window last saw it.
  localStorage.setItem('tarvik.chats', JSON.stringify([newRecord(id(1), 1)]));
  const app = newApp({
    chats: { list: async () => [id(1), id(2), id(3)], root: async () => '/chats' },
    // A conversation that another window had in two chats goes on in one.
    chatAgent: {
      codexThreads: async () => [2, 3].map((at) => ({ chatId: id(at), session: id(8), title: 'With Codex' })),
    },
    agents: {
      claudeSessions: async (folder: string) =>
        folder === `/chats/${id(1)}`
          ? [
              { id: id(9), title: 'With Claude', updated: 5 },
              { id: id(7), title: 'Before that', updated: 4 },
            ]
          : [],
    },
  });
  await app.chats.load();
  await vi.waitFor(() => expect(app.chats.all[1]!.agent).toBe('codex'));
  expect(app.chats.all[0]!.earlier).toEqual([id(7)]);
  expect(app.chats.all.map(({ label, session, isUnused }) => [label, session, isUnused])).toEqual([
    ['With Claude', id(9), false],
    ['With Codex', id(8), false],
    ['Untitled', null, true],
  ]);
});

test('after a reload one comes back to the chat that one was in', async () => {
  const row = (digit: number) => ({ ...newRecord(id(digit), digit), title: `${digit}` });
  localStorage.setItem('tarvik.chats', JSON.stringify([row(1), row(2), row(3)]));
  const chats = { list: async () => [id(1), id(2), id(3)], root: async () => '/chats' };
  const before = newApp({ chats }).chats;
  before.open(before.all[1]!);
  const after = newApp({ chats }).chats;
  await after.toggle();
  expect(after.front?.label).toBe('2');
});

test('what was said elsewhere since a chat was last shown is there when it is shown again', async () => {
  const said = [{ kind: 'user', text: 'Here', images: 0 }];
  const history = vi.fn(async () => [...said]);
  let updated = 0;
  const { app, chat } = await withChat({ history }, {}, async () => [{ id: id(2), title: 'Here', updated }]);
  const show = async (times: number) => {
    app.chats.open(chat);
    await vi.waitFor(() => expect(history).toHaveBeenCalledTimes(times));
    await vi.waitFor(() => expect(chat.thread.items).toHaveLength(said.length));
  };
  await show(1);
  said.push({ kind: 'user', text: 'And elsewhere', images: 0 });
  updated = Date.now() + 1_000;
  await show(2);
  expect(chat.thread.items.map((item) => 'text' in item && item.text)).toEqual(['Here', 'And elsewhere']);
});
