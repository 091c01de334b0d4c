import { mkdtempSync } from 'node:fs';
import http from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import type { FlowDetail, ProxyRule } from '../../src/shared/proxy.ts';
import { startProgram } from './harness.ts';

/** A server that says what it was asked. */
async function serve() {
  const server = http.createServer(async (request, response) => {
    response.setHeader('Content-Type', 'application/json');
    response.end(`{"id": 12345678901234567890, "saw": ${JSON.stringify(`${request.method} ${await text(request)}`)}}`);
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const end = () => (server.closeAllConnections(), server.close());
  onTestFinished(() => void end());
  return { base: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, end };
}

async function openProxy() {
  const { base, end } = await serve();
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-project-'));
  const { page } = await startProgram({ folder });
  await page.locator('.stripe-button[title="Proxy (Beta)"]').click();
  await page.locator('.proxy .start').click();
  await page.locator('[data-proxy-empty="waiting"]').waitFor();
  /** Answers its number at once: it may be held. */
  const send = async (path: string, body: string | null = null) => {
    const request = { method: body === null ? 'GET' : 'POST', url: base + path, headers: [], body };
    const sent = await page.evaluate((given) => tarvik.proxy.send(given), request);
    if (!sent.ok) throw new Error(sent.error);
    return sent.id;
  };
  const detail = (id: number) => page.evaluate((id) => tarvik.proxy.detail(id), id) as Promise<FlowDetail>;
  const answer = async (id: number) => {
    await expect.poll(async () => (await detail(id)).summary.state).not.toBe('pending');
    const { summary, response } = await detail(id);
    return `${summary.status} ${response?.text}`;
  };
  return { page, base, end, folder, send, answer, detail };
}

test('an answer is copied, changed, and given to the app while the server is off', async () => {
  const { page, end, folder, send, answer } = await openProxy();
  await answer(await send('/v2/jobs?page=1'));
  // Opened large, a body has the keyboard: it is scrolled and searched at once.
  await page.locator('.flows .row').click();
  await page.getByRole('button', { name: 'Open large' }).click();
  const large = page.locator('.proxy-detail-sheet');
  await large.locator('.monaco-editor.focused').waitFor();
  await page.keyboard.press('ControlOrMeta+f');
  await page.keyboard.type('GET');
  await large.getByText('1 of 1').waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await expect.poll(() => large.count()).toBe(0);

  await page.locator('.flows .row').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Map Local' }).click();
  const sheet = page.locator('.proxy-rules-sheet');
  await sheet.getByText('Matches 1 recorded request', { exact: true }).waitFor();
  await sheet.getByRole('group', { name: 'Body' }).locator('.view-line').first().click();
  await page.keyboard.press('ControlOrMeta+a');
  await page.keyboard.insertText('4');
  // Whoever saves in between goes on where they are.
  await page.keyboard.press('ControlOrMeta+s');
  await expect.poll(() => sheet.getByText('Not saved').count()).toBe(0);
  await page.keyboard.type('2');

  // An agent's rule comes in between; neither undoes the other, and what is typed stays.
  const added: ProxyRule = {
    ...{ id: 'a', name: 'Agent: none', enabled: true, method: null, url: '*/none', regex: false },
    action: { type: 'block' },
  };
  const isAdded = await page.evaluate(
    async ([folder, rule]) => {
      const { proxy } = tarvik.at(folder);
      const now = await proxy.settings();
      return proxy.saveSettings({ ...now, rules: [...now.rules, rule] }, now);
    },
    [folder, added] as const,
  );
  expect(isAdded).toEqual({ ok: true });
  await expect.poll(() => sheet.locator('.rule-name').count()).toBe(2);
  await sheet.getByText('Not saved').waitFor();
  await page.keyboard.press('ControlOrMeta+s');
  await expect.poll(() => sheet.getByText('Not saved').count()).toBe(0);
  await page.keyboard.press('Escape');
  await expect.poll(() => sheet.count()).toBe(0);
  end();
  expect(await answer(await send('/v2/jobs'))).toBe('200 42');
  expect(await answer(await send('/none'))).toMatch(/^null/);
  await page.getByRole('button', { name: '1 mock on' }).click();

  // Two switches at once.
  await Promise.all(
    (await sheet.getByRole('switch', { name: /^Turn off/ }).all()).map((each) =>
      each.evaluate((one) => (one as HTMLElement).click()),
    ),
  );
  await expect.poll(() => sheet.getByRole('switch', { name: /^Turn on/ }).count()).toBe(2);

  // An expression that would never end on one of the addresses.
  await sheet.getByRole('radio', { name: 'Regex' }).click();
  await sheet.getByRole('textbox', { name: 'URL' }).fill('(');
  await sheet.getByText(/^Invalid regular expression/).waitFor();
  await send(`/${'a1'.repeat(40)}`);
  await sheet.getByRole('textbox', { name: 'URL' }).fill('(\\w+)+\\?$');
  await sheet.getByText('takes too long').waitFor();
  await sheet.getByRole('textbox', { name: 'URL' }).fill('/v2/jobs');
  await sheet.getByText('Matches 2 recorded requests').waitFor();
});

test('whoever writes goes on while requests are held, and all that is typed is sent or still there', async () => {
  const { page, base, send, answer, detail } = await openProxy();
  await page.getByRole('button', { name: 'Rules', exact: true }).click();
  const sheet = page.locator('.proxy-rules-sheet');
  await sheet.getByRole('button', { name: 'Breakpoint' }).click();
  await sheet.getByRole('textbox', { name: 'URL' }).fill('*/held');
  await sheet.getByRole('button', { name: 'Save' }).click();
  await sheet.getByRole('switch', { name: 'Turn off */held' }).waitFor();
  await sheet.getByRole('textbox', { name: 'Hosts to decrypt' }).fill('half.exam');
  const name = sheet.getByRole('textbox', { name: 'Name' });
  await name.fill('half a namee');

  const id = await send('/held', '{"a":1}');
  await sheet.getByText('POST /held is held').waitFor();
  await page.keyboard.press('Backspace');
  expect(await name.inputValue()).toBe('half a name');
  await page.keyboard.press('Escape');
  const editor = page.locator('.side .editor');
  await editor.getByText('Held before it was sent').waitFor();
  // It came by itself: no key is for it yet, wherever the keyboard went.
  await page.locator('.flows .rows').focus();
  await page.keyboard.press('Backspace');
  const url = editor.getByRole('textbox', { name: 'URL' });
  await url.fill(`${base}/other`);
  // Another one does not take its place.
  const second = await send('/held');
  await page.getByText('2 held').waitFor();
  expect(await url.inputValue()).toBe(`${base}/other`);
  await page.keyboard.press('ControlOrMeta+Enter');
  await editor.getByText('Held before the device got it').waitFor();
  await page.setViewportSize({ width: 760, height: 820 });
  const isWhole = (button: Element) => {
    const { left, right } = button.getBoundingClientRect();
    const side = button.closest('.side')!.getBoundingClientRect();
    return left >= side.left && right <= side.right;
  };
  await expect.poll(() => editor.getByRole('button', { name: 'Continue' }).evaluate(isWhole)).toBe(true);
  // The body has room below all that, and can be scrolled to.
  expect((await editor.getByRole('group', { name: 'Body' }).boundingBox())!.height).toBeGreaterThan(90);
  // Whoever has made the window wider, and read on since, is heard at the first click.
  await page.setViewportSize({ width: 1400, height: 820 });
  await page.waitForTimeout(1_500);
  // Left alone, the long number goes on as it came.
  await editor.getByRole('button', { name: 'Continue' }).click();
  expect(await answer(id)).toBe('200 {"id": 12345678901234567890, "saw": "POST {\\"a\\":1}"}');
  expect((await detail(id)).summary.url).toBe(`${base}/other`);

  // Let go unchanged by somebody else, while its address is being typed.
  await page.locator('.flows .row', { hasText: '/held' }).click();
  await url.fill(`${base}/mine`);
  await page.evaluate((id) => tarvik.proxy.resume(id, { type: 'continue' }), second);
  await editor.getByText('No longer held').waitFor();
  await page.keyboard.type('?x');
  expect(await url.inputValue()).toBe(`${base}/mine?x`);
  await editor.getByRole('button', { name: 'Show' }).press('Enter');
  await editor.getByText('Held before the device got it').waitFor();
  await editor.getByRole('textbox', { name: 'Headers' }).fill('X-Late: yes');
  await page.evaluate((id) => tarvik.proxy.resume(id, { type: 'continue' }), second);
  expect(await answer(second)).toMatch(/^200/);
  await editor.getByText('No longer held').waitFor();

  // Another one is begun, and none of the three has taken anything from the others.
  await page.locator('.flows .row', { hasText: '/other' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Edit and send' }).click();
  await url.fill(`${base}/third`);
  await page.locator('.flows .row', { hasText: '/held' }).click();
  await page.getByRole('button', { name: '3 not sent' }).click();
  expect(await url.inputValue()).toBe(`${base}/third`);
  await editor.getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('button', { name: '2 not sent' }).click();
  expect(await editor.getByRole('textbox', { name: 'Headers' }).inputValue()).toBe('X-Late: yes');
  await page.locator('.flows .row', { hasText: '/held' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Edit and send' }).click();
  await page.keyboard.press('ControlOrMeta+Enter');
  await page.locator('.flows .row.selected', { hasText: '/mine' }).waitFor();
  await page.getByRole('button', { name: '1 not sent' }).click();
  // What came too late for one app is what the next one gets.
  await editor.getByRole('button', { name: 'Map Local' }).click();
  await sheet.getByRole('textbox', { name: 'Headers' }).waitFor();
  expect(await sheet.getByRole('textbox', { name: 'Headers' }).inputValue()).toBe('X-Late: yes');

  await sheet.locator('.rule').first().click();
  expect(await name.inputValue()).toBe('half a name');
  expect(await sheet.getByRole('textbox', { name: 'Hosts to decrypt' }).inputValue()).toContain('half.exam');
});

test('each kind of rule does what its form says', async () => {
  const { page, base, send, answer, detail } = await openProxy();
  await page.getByRole('button', { name: 'Rules', exact: true }).click();
  const sheet = page.locator('.proxy-rules-sheet');
  const url = sheet.getByRole('textbox', { name: 'URL' });
  const make = async (kind: string, path: string, fill: () => Promise<unknown>) => {
    await sheet.getByRole('button', { name: 'New rule' }).click();
    await page.getByRole('menuitem', { name: kind }).click();
    await expect.poll(() => url.inputValue()).toBe('');
    await url.fill(`*${path}`);
    await fill();
    await sheet.getByRole('button', { name: 'Save' }).click();
    await sheet.getByRole('switch', { name: `Turn off *${path}` }).waitFor();
  };
  await sheet.getByRole('button', { name: 'Block' }).click();
  // What the pattern matches appears a moment later, when one is about to click what stands below it.
  const kinds = sheet.getByRole('radiogroup', { name: 'Action' });
  const before = await kinds.boundingBox();
  await url.fill('*/block');
  await sheet.getByText('No recorded request matches yet').waitFor();
  expect(await kinds.boundingBox()).toEqual(before);
  await sheet.getByRole('button', { name: 'Save' }).click();
  await sheet.getByRole('switch', { name: 'Turn off */block' }).waitFor();
  await make('Map Remote', '/remote', () =>
    sheet.getByRole('textbox', { name: 'To', exact: true }).fill(`${base}/elsewhere`),
  );
  await make('Network', '/slow', () => sheet.getByRole('radio', { name: 'Edge' }).click());
  await make('Delay', '/late', () => sheet.getByRole('spinbutton', { name: 'Wait, ms' }).fill('300'));
  await make('Headers', '/headers', () =>
    sheet.getByRole('textbox', { name: 'Response' }).fill('X-Rule: yes\nContent-Type'),
  );
  await make('Script', '/script', async () => {
    await sheet.getByRole('group', { name: 'Script' }).locator('.view-line').first().click();
    await page.keyboard.press('ControlOrMeta+a');
    await page.keyboard.insertText(
      'function onResponse(c, url, q, response) { console.warn("saw", url); response.statusCode = 418 }',
    );
  });
  const took = async (id: number) => (await answer(id), (await detail(id)).summary.durationMs!);
  expect(await answer(await send('/block'))).toBe('null undefined');
  expect((await detail(await send('/remote'))).summary.url).toBe(`${base}/remote`);
  expect(await took(await send('/slow'))).toBeGreaterThanOrEqual(400);
  expect(await took(await send('/late'))).toBeGreaterThanOrEqual(300);
  const changed = await send('/headers');
  await answer(changed);
  const headers = (await detail(changed)).response!.headers.map(([name]) => name.toLowerCase());
  expect([headers.includes('x-rule'), headers.includes('content-type')]).toEqual([true, false]);
  expect(await answer(await send('/script'))).toMatch(/^418 \{"id": 12345678901234567890/);
  await sheet.getByText(`saw ${base}/script`).waitFor();
});
