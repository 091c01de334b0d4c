import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { startProgram } from './harness.ts';

test('shells outlive a reload of the page, and the page hears when their host is lost', async () => {
  const { page, process: program } = await startProgram();
  const created = await page.evaluate(async () => {
    const { terminal } = (globalThis as any).tarvik;
    const seen: string[] = [];
    terminal.onData((_: string, data: string) => seen.push(data));
    const { session } = await terminal.create('/', 'mine');
    terminal.attach(session.id);
    terminal.write(session.id, 'echo a$((40+2))b\r');
    while (!seen.join('').includes('a42b')) await new Promise((done) => setTimeout(done, 10));
    return session;
  });
  expect(created).toEqual({ id: 'term-1', title: 'mine', cwd: '/' });

  await page.reload();
  const again = await page.evaluate(async () => {
    const { terminal } = (globalThis as any).tarvik;
    const [session] = await terminal.list();
    const snapshot = new Promise<{ data: string }>((done) =>
      terminal.onSnapshot((_: string, found: any) => done(found)),
    );
    terminal.attach(session.id);
    return { session, text: (await snapshot).data };
  });
  expect(again).toEqual({ session: created, text: expect.stringContaining('a42b') });

  const lost = page.evaluate(async () => {
    const { terminal } = (globalThis as any).tarvik;
    const exit = await new Promise((done) => terminal.onExit((id: string, code: number) => done([id, code])));
    return [exit, await terminal.list(), (await terminal.create('/')).session.id];
  });
  await page.evaluate(() => (globalThis as any).tarvik.terminal.list());
  process.kill(hostOf(program.pid!), 'SIGKILL');
  expect(await lost).toEqual([['term-1', -1], [], 'term-2.1']);
});

function hostOf(program: number): number {
  const children = execFileSync('ps', ['-o', 'pid=,command=', '--ppid', String(program)], { encoding: 'utf8' });
  return Number(/^ *(\d+) .*terminal-host\.js/m.exec(children)![1]);
}
