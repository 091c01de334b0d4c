import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { TerminalHost } from './terminal-host.ts';

/** Starts a shell for every request but the one for "/crash", and says in its title which host it is. */
const HOST = `
const life = process.argv[2];
process.on('disconnect', () => process.exit());
process.on('message', ({ message: { kind, seq, cwd } }) => {
  if (cwd === '/crash') process.exit(1);
  if (kind !== 'create') return;
  const session = { id: life + '.' + seq, title: 'host ' + life, cwd };
  process.send({ kind: 'created', seq, result: { ok: true, session } });
});
`;

test('a host that dies answers whoever waits, tells of its shells, and is followed by another', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-owner-'));
  const script = join(folder, 'host.cjs');
  writeFileSync(script, HOST);
  const lost: string[][] = [];
  const host = new TerminalHost(script, (ids) => lost.push(ids));
  expect([await host.activity(), await host.working(['x']), host.list()]).toEqual([[], false, []]);

  await host.create('/a');
  await host.create('/b');
  const waiting = [host.activity(), host.working(['1.1']), host.create('/crash')];
  expect(await Promise.all(waiting)).toEqual([
    [],
    false,
    { ok: false, error: 'The terminal process stopped unexpectedly. Try again.' },
  ]);
  expect([lost, host.list()]).toEqual([[['1.1', '1.2']], []]);

  expect(await host.create('/c')).toMatchObject({ ok: true, session: { title: 'host 2' } });
  host.kill('2.6');
  expect(host.list()).toEqual([]);
  await host.create('/crash');
});
