/**
 * Writes wherever one can write in Tarvik, ends it at a random moment and starts it again: `npm run survive 200`. Each word
 * that was older than three seconds must stand where it was written, and none of them twice. Every second end is a kill,
 * the others are those of a person. The disk is full for moments, and one file is in conflict from the first start to the
 * last.
 */
import { execFileSync, spawn } from 'node:child_process';
import {
  chmodSync,
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { standAlone } from './own-ground.js';
import { makePrograms } from './selftest/fixture.js';

const ROUNDS = Number(process.argv[2] ?? 200);
/** Older ones may not be lost (ms). */
const SAFE = 3_000;

// Notes need a keyring, and that a bus of its own; a disk that can be filled is seen by nobody else.
if (process.argv[3] !== 'own-ground') {
  const rights = process.getuid() === 0 ? [] : ['--map-root-user'];
  const again = [process.execPath, process.argv[1], String(ROUNDS), 'own-ground'];
  const child = spawn('unshare', ['--mount', ...rights, 'dbus-run-session', '--', ...again], { stdio: 'inherit' });
  process.exit(await new Promise((done) => child.on('exit', (code) => done(code ?? 1))));
}

standAlone(process.env);
const root = mkdtempSync(join(tmpdir(), 'tarvik-survive-'));
execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=512m', 'tmpfs', root]);
const [home, profile, project, programs] = ['home', 'profile', 'harbour', 'programs'].map((name) => join(root, name));
for (const folder of [home, profile, project, programs]) mkdirSync(folder);
makePrograms(join(home, 'bin'), home);
const git = (...args) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], { cwd: project, stdio: 'pipe' });
const path = (name) => join(project, name);
const line = (at) => `line ${at} of a text that nobody changes`;
git('init', '--quiet', '--initial-branch=main');
const long = Array.from({ length: 12_000 }, (_, at) => line(at)).join('\n');
const texts = { 'short.txt': 'begin\n', 'long.txt': long, 'said.txt': 'one\ntwo\n', 'disputed.txt': 'one\ntwo\n' };
for (const [name, text] of Object.entries(texts)) writeFileSync(path(name), text);
const version = (word) => {
  writeFileSync(path('both.txt'), `first\n${word}\nlast\n`);
  git('add', '.');
  git('commit', '--quiet', '-m', word);
};
version('before');
git('switch', '--quiet', '--create', 'topic');
version('theirs');
git('switch', '--quiet', 'main');
version('ours');
try {
  git('merge', 'topic');
} catch {
  // In conflict, as it shall be.
}
writeFileSync(path('said.txt'), 'one\nTWO\n');
// The tour of the window would lie over it.
const steps = readFileSync('src/renderer/tour/tour-steps.ts', 'utf8').matchAll(/^ {4}id: '(.+)'/gm);
const seenSteps = JSON.stringify(Array.from(steps, ([, id]) => id).sort());
writeFileSync(
  join(profile, 'settings.json'),
  JSON.stringify({ 'tarvik.tour.seen': seenSteps, 'tarvik.autosave': 'off' }),
);

// The browser is driven from outside, over a port that it chooses.
const browser = join(programs, 'chromium');
writeFileSync(browser, '#!/bin/sh\nexec /usr/bin/chromium --remote-debugging-port=0 "$@"\n');
chmodSync(browser, 0o755);
// Else it begins anew whenever all its programs have ended, and refuses the next one meanwhile.
const screen = spawn('Xvfb', ['-displayfd', '1', '-noreset', '-screen', '0', '1600x1000x24'], {
  stdio: ['ignore', 'pipe', 'ignore'],
});
const DISPLAY = `:${String(await new Promise((done) => screen.stdout.once('data', done))).trim()}`;
const seen = { HOME: home, XDG_RUNTIME_DIR: root };
const keyring = spawn('gnome-keyring-daemon', ['--foreground', '--replace', '--unlock', '--components=secrets'], {
  env: { ...process.env, ...seen },
  stdio: ['pipe', 'ignore', 'ignore'],
});
keyring.stdin.end('password');
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1));
process.on('exit', () => {
  killAll();
  keyring.kill();
  screen.kill();
  // What lies there goes with the last that uses it.
  execFileSync('umount', ['--lazy', root]);
  rmSync(root, { recursive: true });
});

/** The browser of each window on the profile has a folder of its own, and writes its port there. */
const ports = () =>
  readdirSync(profile).flatMap((name) => (/^browser[-\d]*$/.test(name) ? join(profile, name, PORT) : []));
const PORT = 'DevToolsActivePort';

async function start() {
  for (const file of ports()) rmSync(file, { force: true });
  const env = { ...process.env, ...seen, DISPLAY, SHELL: '/bin/sh', TARVIK_USER_DATA: profile };
  env.PATH = `${programs}:${env.PATH}`;
  const args = [resolve('out/main/main.js'), project];
  const program = spawn(process.execPath, args, { env, stdio: 'ignore', cwd: root, detached: true });
  const ended = new Promise((done) => program.once('exit', done));
  let file;
  while (!file) {
    await sleep(50);
    file = ports().find((one) => existsSync(one) && readFileSync(one, 'utf8').includes('\n'));
  }
  const port = readFileSync(file, 'utf8').split('\n')[0];
  const driver = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: 120_000 });
  let page;
  while (
    !(page = driver
      .contexts()[0]
      .pages()
      .find((one) => one.url().startsWith('http')))
  )
    await sleep(50);
  page.setDefaultTimeout(60_000);
  await page.locator('.statusbar').waitFor();
  return { driver, page, program, ended, home: basename(dirname(file)) };
}

/** The next start is the window in which one was last: only there stands the agent that was written to. */
async function goBackTo({ page, home }) {
  const lastHome = () => JSON.parse(readFileSync(join(profile, 'browser-projects.json'), 'utf8'))[0].home;
  do {
    await page.evaluate(() => void dispatchEvent(new Event('focus')));
    await sleep(500);
  } while (lastHome() !== home);
}

/** Not a byte more has room on the disk for so long (ms). */
async function fillDisk(duration) {
  const filler = join(root, 'filler');
  const file = openSync(filler, 'w');
  for (const until = Date.now() + duration; Date.now() < until; await sleep(20)) {
    // What others delete meanwhile leaves no room either.
    for (const size of [2 ** 20, 1]) {
      try {
        while (writeSync(file, Buffer.alloc(size)) > 0);
      } catch (error) {
        if (error.code !== 'ENOSPC') throw error;
      }
    }
  }
  closeSync(file);
  rmSync(filler);
}

/** As people end it. It may ask about what runs, and about nothing that was written. */
const ENDS = {
  'closed the window': ({ page }) => page.evaluate(() => globalThis.tarvik.window.close()),
  'logged out': async ({ program }) => program.kill('SIGTERM'),
  async 'loaded the window anew, and closed it'(window) {
    await window.page.evaluate(() => void setTimeout(() => location.reload()));
    await sleep(random(0, 3_000));
    await window.page.locator('.statusbar').waitFor();
    await ENDS['closed the window'](window);
  },
};

async function endAsAPerson(window, how) {
  await ENDS[how](window);
  const question = window.page.locator('dialog:modal').last();
  const isOver = window.ended.then(() => true);
  while (!(await Promise.race([isOver, sleep(250, false)]))) {
    const text = await question.innerText({ timeout: 100 }).catch(() => '');
    if (/saving|writing/.test(text)) fail(`${how}, and was asked: ${text}`);
    await question
      .getByRole('button', { name: /^Close / })
      .click({ timeout: 500 })
      .catch(() => {});
  }
}

/** All that belongs to this profile, at once: nothing has the time to save. */
function killAll() {
  for (const id of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    try {
      const environment = readFileSync(`/proc/${id}/environ`, 'utf8');
      if (environment.includes(`TARVIK_USER_DATA=${profile}`)) process.kill(Number(id), 'SIGKILL');
    } catch {
      // Another user's, or gone.
    }
  }
}

const toFile = async (page, name) => {
  await page.keyboard.press('Control+Shift+N');
  await page.keyboard.type(name);
  await page.getByRole('option', { name }).first().waitFor();
  await page.keyboard.press('Enter');
  // On a busy machine it goes a moment later, and would take the words.
  await page.locator('dialog:modal').waitFor({ state: 'hidden' });
  await page.locator('.tab.active', { hasText: name }).first().waitFor();
  await page.locator('.monaco-editor .view-line').first().waitFor();
};
/** An agent shows its row to type into. */
const reads = (page) => page.locator('.xterm-rows').getByText('❯').first().waitFor();
const commitField = (page) => page.getByLabel('Commit message');
const showCommit = async (page) => {
  if (!(await commitField(page).isVisible())) await page.getByTitle('Commit', { exact: true }).click();
  await commitField(page).waitFor();
};
const message = (page) => page.getByLabel('Message', { exact: true });
const change = (page, name) => page.locator('.change', { hasText: name }).first();
const note = (page) =>
  page.evaluate(async () => {
    const [first] = await globalThis.tarvik.notes.list();
    return first ? (await globalThis.tarvik.notes.read(first.id)).body : '';
  });
const kept = (page, place) =>
  page.evaluate(async (place) => (await globalThis.tarvik.keeper.texts({}))[place] ?? '', place);

/** How one gets to each place and what stands there after a start. */
const places = {
  'a short file': {
    open: (page) => toFile(page, 'short.txt'),
    read: (page) => savedText(page, 'short.txt'),
  },
  'a long file': {
    open: (page) => toFile(page, 'long.txt'),
    read: (page) => savedText(page, 'long.txt'),
  },
  'a file in conflict': {
    async open(page) {
      await toFile(page, 'disputed.txt');
      await page.keyboard.press('Control+Home');
      await page.keyboard.press('End');
    },
    async read(page) {
      await toFile(page, 'disputed.txt');
      if (readFileSync(path('disputed.txt'), 'utf8') !== theirs())
        fail('what others wrote in conflict is another text');
      return page.locator('.monaco-editor .view-lines').first().innerText();
    },
  },
  'a commit message': {
    async open(page) {
      await showCommit(page);
      await commitField(page).click();
      await page.keyboard.press('Control+End');
    },
    async read(page) {
      await showCommit(page);
      return commitField(page).inputValue();
    },
  },
  'a note': {
    async open(page) {
      const notes = page.getByRole('region', { name: 'Notes' });
      if (!(await notes.isVisible())) await page.locator('.stripe-button[title="Notes"]').click();
      const row = notes.getByRole('listitem').first();
      if ((await note(page)) === '') await notes.getByRole('button', { name: 'New note' }).first().click();
      else await row.getByRole('button').first().click();
      // Until then the editor in sight is a file's.
      await page
        .locator('.tab.active')
        .filter({ hasNotText: /\.txt|main/ })
        .first()
        .waitFor();
      await page.locator('.monaco-editor .view-line').first().click();
      await page.keyboard.press('Control+End');
    },
    read: note,
  },
  'a comment': {
    async open(page) {
      await showCommit(page);
      await change(page, 'said.txt').locator('.open').click();
      const code = page.locator('.diff .modified .view-line', { hasText: 'TWO' });
      await code.click();
      // Two windows may have left one each.
      const field = page.getByLabel('Comment on line 2').first();
      if (!(await field.isVisible())) await page.keyboard.press('Control+Alt+m');
      await field.click();
      await page.keyboard.press('Control+End');
    },
    read: (page) => kept(page, 'tarvik.reviewDrafts'),
  },
  'a merge': {
    async open(page) {
      await showCommit(page);
      await change(page, 'both.txt').locator('.resolve').click();
      await page.locator('.merge .pane.result .view-line').last().click();
      await page.keyboard.press('Control+End');
    },
    async read(page) {
      await places['a merge'].open(page);
      return page.locator('.merge .pane.result .view-lines').innerText();
    },
  },
  'a chat': {
    async open(page) {
      if (!(await message(page).isVisible())) await page.locator('.stripe-button[title="Chats"]').click();
      await message(page).click();
      await page.keyboard.press('Control+End');
    },
    async read(page) {
      await places['a chat'].open(page);
      return message(page).inputValue();
    },
  },
  'a message to an agent': {
    async open(page) {
      // A chat stands in front of the shells.
      if (await message(page).isVisible()) await toFile(page, 'short.txt');
      const shell = page.locator('.tab', { hasText: /main|Terminal/ }).first();
      await shell.click();
      await reads(page);
      await page.locator('.xterm-helper-textarea').first().focus();
    },
    async read(page, words) {
      await places['a message to an agent'].open(page);
      const rows = () => page.locator('.xterm-rows').first().innerText();
      // Its agent has to come back first.
      for (let tries = 0; tries < 60 && !words.every((word) => unwrapped(text).includes(word)); tries++) {
        await sleep(250);
        var text = await rows();
      }
      return unwrapped(text);
    },
  },
};
/** Of the file in conflict. */
let theirLines = 0;
const theirs = () => `theirs ${theirLines}\ntwo\n`;
const unwrapped = (text = '') => text.replace(/\s*\n\s*/g, '');

/** Whatever the editor has after the start is saved, and read from the disk. */
async function savedText(page, name) {
  await toFile(page, name);
  await sleep(500);
  await page.keyboard.press('Control+s');
  for (
    let tries = 0;
    tries < 40 && (await page.locator('.tab.active .dirty, .tab.active [data-dirty]').count());
    tries++
  ) {
    await sleep(100);
  }
  await sleep(1_000);
  return readFileSync(path(name), 'utf8');
}

const random = (least, most) => least + Math.random() * (most - least);
const written = Object.fromEntries(Object.keys(places).map((place) => [place, []]));
let [count, failures] = [0, 0];
function fail(text) {
  failures += 1;
  console.error(text);
}

/** Into files it is no second window that writes beside the first, but another program. */
const ELSEWHERE = ['a commit message', 'a comment'];

async function write(page, until, among = Object.keys(places)) {
  while (Date.now() < until) {
    const place = among[Math.floor(Math.random() * among.length)];
    await places[place].open(page);
    for (let words = Math.ceil(random(1, 8)); words > 0 && Date.now() < until; words--) {
      const word = `w${++count}x`;
      const entry = { word, at: Infinity };
      written[place].push(entry);
      await page.keyboard.type(`${word} `, { delay: random(0, 60) });
      entry.at = Date.now();
      await sleep(random(0, 700));
    }
  }
}

/**
 * @param round its number and its end
 * @param safe what had been written by then is to be found again
 */
async function check(page, round, safe) {
  for (const [place, { read }] of Object.entries(places)) {
    const due = written[place].filter(({ at }) => at < safe).map(({ word }) => word);
    if (written[place].length === 0) continue;
    const text = await read(page, due);
    const times = (word) => text.split(word).length - 1;
    const lost = due.filter((word) => times(word) === 0);
    const twice = written[place].map(({ word }) => word).filter((word) => times(word) > 1);
    if (lost.length + twice.length > 0) {
      fail(`${round}, ${place}: lost ${lost.join(' ') || 'nothing'}, twice ${twice.join(' ') || 'nothing'}`);
      if (text.length < 3_000) console.error(text);
    }
    written[place] = written[place].filter(({ word }) => times(word) === 1).map(({ word }) => ({ word, at: 0 }));
  }
}

let window = await start();
// The worktree's agent begins by itself.
await reads(window.page);
await sleep(4_000);
await places['a file in conflict'].open(window.page);
await window.page.keyboard.type('mine ');
writeFileSync(path('disputed.txt'), theirs());
await window.page.getByText('Changed on disk, and unsaved here').first().waitFor();

const hows = Object.keys(ENDS);
for (let round = 1; round <= ROUNDS; round++) {
  const other = round % 3 === 0 ? await start() : null;
  const how = round % 2 === 0 ? hows[(round / 2) % hows.length] : null;
  const until = Date.now() + random(6_000, 25_000);
  const tell = (error) => Date.now() < until && console.error(`Round ${round}: ${error}`);
  const writing = [write(window.page, until).catch(tell), other && write(other.page, until, ELSEWHERE).catch(tell)];
  let [fullFrom, fullUntil] = [0, 0];
  for (await sleep(random(0, 6_000)); Date.now() < until; await sleep(random(0, 6_000))) {
    theirLines += 1;
    writeFileSync(path('disputed.txt'), theirs());
    // What was refused is tried again after a while: in a short moment between two full ones it may not be.
    if (Date.now() - fullUntil > SAFE) fullFrom = Date.now();
    await fillDisk(Math.min(random(500, 3_000), until - Date.now()));
    fullUntil = Date.now();
  }
  if (other) await goBackTo(window);
  const ended = Date.now();
  if (how) {
    await Promise.all(writing);
    for (const one of [other, window]) if (one) await endAsAPerson(one, how);
  }
  killAll();
  await Promise.all(writing);
  for (const one of [window, other]) await one?.driver.close().catch(() => {});
  window = await start();
  // A person's end waits until all is safe. What had no room on the disk was nowhere until it had.
  const safe = how ? ended : (ended - fullUntil > SAFE ? ended : fullFrom) - SAFE;
  await check(window.page, `Round ${round}, ${how ?? 'killed'}`, safe);
  // For the next one.
  await window.page.evaluate((on) => localStorage.setItem('tarvik.autosave', on), Math.random() < 0.5 ? 'on' : 'off');
  if (round % 10 === 0) console.log(`${round} times ended and started, ${count} words, ${failures} faults`);
}
console.log(`${ROUNDS} times ended and started, ${count} words written, ${failures} faults`);
process.exit(failures > 0 ? 1 : 0);
