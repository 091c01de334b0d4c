import { chmodSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import type { LanguageEvent } from '../../shared/language.ts';
import { language } from './language.ts';

afterEach(() => language.lspStopAll());

async function told(fits: (event: LanguageEvent) => boolean): Promise<LanguageEvent> {
  for (;;) for (const event of (await language.lspNext(500)) ?? []) if (fits(event)) return event;
}

/** A server that does what its orders say, and notes what it hears. */
function standIn(...orders: string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-language-'));
  const program = join(folder, 'server');
  const heard = join(folder, 'heard');
  writeFileSync(heard, '');
  writeFileSync(
    program,
    `#!${process.execPath}
const { appendFileSync } = require('node:fs');
const orders = ${JSON.stringify(orders)};
if (orders.includes('dies')) { console.error('No licence.'); process.exit(1); }
if (orders.includes('crashes')) throw new TypeError('No such dialect.');
const send = (message) => {
  const text = JSON.stringify({ jsonrpc: '2.0', ...message });
  process.stdout.write('Content-Length: ' + Buffer.byteLength(text) + '\\r\\n\\r\\n' + text);
};
process.on('SIGTERM', () => {});
setInterval(() => {}, 1000);
let held = '';
process.stdin.on('data', (bytes) => {
  held += bytes;
  for (let end; (end = held.indexOf('\\r\\n\\r\\n')) >= 0; ) {
    const length = Number(/Content-Length: (\\d+)/.exec(held)[1]);
    if (held.length < end + 4 + length) return;
    const message = JSON.parse(held.slice(end + 4, end + 4 + length));
    held = held.slice(end + 4 + length);
    appendFileSync(${JSON.stringify(heard)}, (message.method ?? 'answer ' + JSON.stringify(message.result)) + '\\n');
    if (message.method === 'initialize') {
      send({ id: message.id, result: { capabilities: { textDocumentSync: orders.includes('whole') ? 1 : { change: 2 } } } });
      send({ id: 1, method: 'workspace/configuration', params: { items: [{}, {}] } });
    } else if (message.method === 'textDocument/didSave') process.exit(0);
  }
});`,
  );
  chmodSync(program, 0o755);
  return { folder, program, heard: () => readFileSync(heard, 'utf8').trim().split('\n') };
}

test(
  'a real server finds the mistake in what is typed, and answers questions about it',
  { timeout: 60_000 },
  async () => {
    const root = mkdtempSync(join(tmpdir(), 'tarvik-typescript-'));
    // It looks for the language beside the project.
    mkdirSync(join(root, 'node_modules'));
    const tsserver = resolve('node_modules/typescript');
    const { symlinkSync } = await import('node:fs');
    symlinkSync(tsserver, join(root, 'node_modules/typescript'));
    const PATH = process.env['PATH'];
    process.env['PATH'] = `${resolve('node_modules/.bin')}:${PATH}`;
    try {
      expect(await language.lspEnsure(root, 'typescript')).toMatchObject({ state: 'running' });
    } finally {
      process.env['PATH'] = PATH;
    }
    const uri = language.lspUriFor(join(root, 'a b.ts'));
    expect(await language.lspDidOpen(root, 'typescript', uri, 1, 'const pier = 4;\n')).toBe(true);
    const range = { start: { line: 0, character: 13 }, end: { line: 0, character: 14 } };
    expect(await language.lspDidChange(root, 'typescript', uri, 2, [{ range, text: 'dock' }])).toBe(true);
    const said = await told(
      (event) => 'params' in event && JSON.stringify(event.params).includes("Cannot find name 'dock'"),
    );
    expect(said).toMatchObject({ method: 'textDocument/publishDiagnostics', params: { path: join(root, 'a b.ts') } });
    const hover = { textDocument: { uri }, position: { line: 0, character: 7 } };
    expect(JSON.stringify(await language.lspRequest(root, 'typescript', 'textDocument/hover', hover))).toContain(
      'pier',
    );
  },
);

test('servers that die, hang, want whole texts or ask something themselves', async () => {
  expect(await language.lspEnsure('/', 'cobol')).toEqual({ languageId: 'cobol', state: 'unsupported' });
  expect(() => language.lspSetProgram('nobody', 'x', [])).toThrow('There is no server "nobody".');
  const dying = standIn('dies');
  language.lspSetProgram('gopls', dying.program, []);
  expect(await language.lspEnsure(dying.folder, 'go')).toMatchObject({
    state: 'failed',
    reason: 'gopls would not start: No licence.',
  });

  const crashing = standIn('crashes');
  language.lspSetProgram('gopls', crashing.program, []);
  expect(await language.lspEnsure(crashing.folder, 'go')).toMatchObject({
    reason: 'gopls would not start: TypeError: No such dialect.',
  });

  const whole = standIn('whole');
  language.lspSetProgram('clangd', whole.program, []);
  const states = await Promise.all(['c', 'cpp'].map((id) => language.lspEnsure(whole.folder, id)));
  expect(states).toMatchObject([{ state: 'running', fullSync: true }, { languageId: 'cpp' }]);
  expect(await language.lspDidChange(whole.folder, 'c', 'file:///a.c', 2, [{ text: 'x' }])).toBe(false);
  await language.lspDidOpen(whole.folder, 'c', 'file:///a.c', 1, '');
  await expect
    .poll(() => whole.heard().sort())
    .toEqual(['answer [null,null]', 'initialize', 'initialized', 'textDocument/didOpen']);
  // It goes at this word, and starts again when somebody asks.
  await language.lspDidSave(whole.folder, 'c', 'file:///a.c');
  expect(await told((event) => event.kind === 'exited' && event.server === 'clangd')).toEqual({
    kind: 'exited',
    root: whole.folder,
    server: 'clangd',
  });
  expect(await language.lspDidOpen(whole.folder, 'cpp', 'file:///a.c', 1, '')).toBe(false);
  expect(await language.lspEnsure(whole.folder, 'c')).toMatchObject({ state: 'running' });
  // This one answers no "shutdown" and ignores every polite signal.
  await language.lspStopAll();
  expect(whole.heard()).toContain('shutdown');
});
