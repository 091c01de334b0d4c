/** Searching and watching a large folder, with the built core. */
import { execFileSync, spawnSync } from 'node:child_process';
import { appendFileSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { rgPath } from '@vscode/ripgrep';
import { percentile, report, timed } from './figures.js';
import { openProgram } from './program.js';

const { core } = createRequire(import.meta.url)('../resources/native/index.cjs');
const base = realpathSync(mkdtempSync(join(tmpdir(), 'large-folder-')));
process.on('exit', () => rmSync(base, { recursive: true, force: true }));

const PARTS = ['user', 'order', 'main', 'login', 'payment', 'network', 'cache', 'profile', 'search', 'device'];
const ENDINGS = ['Screen.kt', 'Service.ts', 'Model.swift', 'View.tsx', 'Test.java'];

/** A tree of sources as people have them: ten to a folder, a few folders deep, every line another. */
function makeTree(name, files, lines) {
  const root = join(base, name);
  for (let at = 0; at < files; at++) {
    const part = (step) => PARTS[Math.floor(at / step) % PARTS.length];
    const folder = join(root, part(10_000), part(1000), `${part(100)}${Math.floor(at / 10)}`);
    if (at % 10 === 0) mkdirSync(folder, { recursive: true });
    const text = Array.from({ length: lines }, (_, line) => `  const ${part(7)}${line} = compute(${at}, ${line});`);
    if (at % 4 === 0) text.push('  // everyfourth');
    if (at === 31_337 % files) text.push('  // needleinthehay');
    writeFileSync(join(folder, `${part(3)}${at}${ENDINGS[at % ENDINGS.length]}`), text.join('\n'));
  }
  return root;
}

const names = makeTree('names', 100_000, 0);
report('first name found in 100,000 files', await timed(() => core.searchFiles([names], 'u', 40)), 'ms');
const strokes = [];
for (const word of ['userscreen', 'paymentserv', 'main/login', 'cachemodel31', 'ntwrkvw', 'zzzz']) {
  for (let length = 1; length <= word.length; length++) {
    strokes.push(await timed(() => core.searchFiles([names], word.slice(0, length), 40)));
  }
}
report('a keystroke there, 95th percentile', percentile(strokes, 0.95), 'ms');
const asked = Array.from({ length: 64 }, (_, at) => `user${at}Screen.kt`);
report('64 exact names there', await timed(() => core.findFilesNamed([names], asked, 5)), 'ms');
rmSync(names, { recursive: true });

const texts = makeTree('texts', 50_000, 40);
const options = { caseSensitive: false, wholeWord: false, regex: false, fileMask: '' };
const find = (query) => core.searchText([texts], { ...options, query });
const plain = (query) => spawnSync(rgPath, ['--ignore-case', '--line-number', query, texts], { maxBuffer: 2 ** 30 });
for (const [kind, query] of [
  ['a rare word', 'needleinthehay'],
  ['a word of 12,500 lines', 'everyfourth'],
  ['a common word', 'compute'],
]) {
  await find(query);
  const ours = [];
  const theirs = [];
  for (let round = 0; round < 7; round++) {
    ours.push(await timed(() => find(query)));
    theirs.push(await timed(() => plain(query)));
  }
  report(`${kind} in 50,000 files`, percentile(ours, 0.5), 'ms', { tool: 'rg', value: percentile(theirs, 0.5) });
}

const searches = () =>
  execFileSync('ps', ['--ppid', String(process.pid), '-o', 'pid=,comm='])
    .toString()
    .match(/\d+(?= rg)/g) ?? [];
const ends = [];
for (let round = 0; round < 10; round++) {
  const older = find('needleinthehay');
  await new Promise((resolve) => setTimeout(resolve, 10));
  const [pid] = searches();
  if (!pid) continue;
  const started = performance.now();
  const newer = find('somethingelse');
  await older;
  ends.push(performance.now() - started);
  await newer;
}
report('from a newer question to the end of the older search', percentile(ends, 0.95), 'ms');

const git = (...args) => execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.c', ...args], { cwd: texts });
git('init', '-q');
git('add', '.');
git('commit', '-qm', 'all');
const { page, end } = await openProgram();
const openings = [];
for (let round = 0; round < 5; round++) {
  await page.evaluate((folder) => tarvik.openFolder(folder), base);
  openings.push(
    await page.evaluate(async (folder) => {
      const started = performance.now();
      const { rootPath } = await tarvik.openFolder(folder);
      await Promise.all([tarvik.listDirectory(rootPath), tarvik.git.status()]);
      return performance.now() - started;
    }, texts),
  );
}
report('opening a repository of 50,000 files until its tree and status are there', percentile(openings, 0.5), 'ms');

const news = [];
for (let round = 0; round < 20; round++) {
  const heard = page.evaluate(() => new Promise((done) => tarvik.onFilesChanged(() => done(Date.now()))));
  await page.evaluate(() => 0);
  const written = Date.now();
  appendFileSync(join(texts, 'user/user/user0', 'user0Screen.kt'), 'x');
  news.push((await heard) - written);
}
report("from a write to the page's event, 95th percentile", percentile(news, 0.95), 'ms');
await end();
