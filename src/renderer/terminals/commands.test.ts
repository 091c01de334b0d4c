import pty from '@lydell/node-pty';
import { afterEach, expect, test } from 'vitest';
import { newApp } from '../state/testing.ts';

const shell = pty.spawn('bash', ['--norc', '--noprofile', '-i'], { env: { PS1: '$ ', TERM: 'xterm' } });
// From the start: the prompt comes once.
let shown = '';
shell.onData((text) => (shown += text));
afterEach(() => shell.kill());

test('a saved command takes the place of a line that is being typed, wherever its cursor is', async () => {
  const writeToReader = async (_: string, text: string) => (shell.write(text), true);
  const app = newApp({ terminal: { writeToReader } }, [{ id: 't', cwd: '/p', title: 'sh' }]);
  await expect.poll(() => shown).toContain('$ ');
  shell.write('left over\x1b[D\x1b[D');
  await expect.poll(() => shown).toContain('left over\b\b');
  await app.commands.useTerminalCommand('t', 'echo one-$((1 + 1))', true);
  await expect.poll(() => shown).toMatch(/\rone-2\r\n/);
});
