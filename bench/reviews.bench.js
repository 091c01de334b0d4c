/** How soon a large patch with many comments is drawn, how long the page is held meanwhile, and what a key costs there. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { report } from './figures.js';
import { openProgram } from './program.js';

/** Runs in the main process: GitHub as far as the page needs it. */
function answerForGitHub() {
  const person = { login: 'ada', avatarUrl: '' };
  const patch = (lines) => {
    const rows = Array.from({ length: lines }, (_, at) => `${at % 3 ? ' ' : '+'}  val berth${at} = api.berths(${at})`);
    return [`@@ -1,${lines} +1,${lines} @@`, ...rows].join('\n');
  };
  const files = [
    { filename: 'talked.kt', patch: patch(3_000) },
    { filename: 'long.kt', patch: patch(20_000) },
  ];
  const comment = (id) => ({ id, body: 'Is *this* `right`?', createdAt: new Date().toISOString(), author: person });
  const threads = Array.from({ length: 100 }, (_, at) => ({
    ...{ id: `t${at}`, path: 'talked.kt', line: 2 + at * 30, comments: { nodes: [comment(`c${at}`)] } },
  }));
  const pull = { id: 'p', number: 1, title: 'A large one', repository: { nameWithOwner: 'a/b' }, changedFiles: 2 };
  const whole = { ...pull, reviewThreads: { nodes: threads } };
  const data = { authored: { nodes: [pull] }, viewer: person, repository: { pullRequest: whole } };
  globalThis.fetch = async (address) => {
    if (address.endsWith('/graphql')) return Response.json({ data });
    return Response.json(address.includes('/files?') ? files : address.endsWith('/user') ? { id: 1, ...person } : []);
  };
}

const folder = mkdtempSync(join(tmpdir(), 'tarvik-bench-'));
process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
execFileSync('git', ['init', '-q', folder]);
const preload = `data:text/javascript,${encodeURIComponent(`(${answerForGitHub})()`)}`;
const program = await openProgram({ folder, preload });
const { page } = program;
await page.evaluate(() => tarvik.github.addToken('any'));
await page.reload();
await page.locator('.branch-widget .widget').click();
await page.getByRole('menuitem', { name: 'Pull Requests' }).click();
await page.getByText('A large one').click();
await page.getByRole('button', { name: 'Review', exact: true }).click();
await page.getByText('talked.kt', { exact: true }).waitFor();
await page.waitForTimeout(1_000);

/** Clicks a button: when the page has drawn what came of it, and the longest time between two frames. */
const click = (words) =>
  page.evaluate(async (words) => {
    const button = [...document.querySelectorAll('button')].find(({ textContent }) => textContent.includes(words));
    const frame = () => new Promise(requestAnimationFrame);
    await frame();
    const from = performance.now();
    let [last, longest, drawn] = [from, 0, 0];
    button.click();
    while (last - from < 2_000) {
      await frame();
      await new Promise((next) => setTimeout(next));
      const now = performance.now();
      drawn ||= now - from;
      longest = Math.max(longest, now - last);
      last = now;
    }
    return { drawn, longest };
  }, words);

report('a patch of 3,000 lines with 100 threads, drawn', (await click('talked.kt')).drawn, 'ms');
await click('long.kt');
report('the rest of 20,000 lines, longest hold of the page', (await click('Show the remaining')).longest, 'ms');
await page.locator('.plus').first().click({ force: true });
const key = await page.evaluate(async () => {
  const times = [];
  for (let at = 0; at < 30; at++) {
    const from = performance.now();
    document.execCommand('insertText', false, 'a');
    document.body.offsetHeight;
    times.push(performance.now() - from);
    await new Promise(requestAnimationFrame);
  }
  return times.sort((one, other) => one - other)[15];
});
report('a key in a comment box among 20,000 lines, median', key, 'ms');
await program.end();
