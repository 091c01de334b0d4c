/**
 * Ends Tarvik again and again, in every way there is, while all kinds of things are at work in it, and looks at what is
 * left and at what comes back:
 *
 *     npm run endings -- HOME [ROUNDS]
 *
 * HOME was made for that. It has `claude` and `codex` on the path of its login shell, and somebody answers them.
 */
import { execFileSync, spawn } from 'node:child_process';
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { openOwnWindow } from '../bench/own-window.js';
import { standAlone } from './own-ground.js';

const [home, rounds = '50'] = process.argv.slice(2);
if (!home) throw new Error('Name a home in which agents run: npm run endings -- HOME [ROUNDS]');
standAlone(process.env);
for (const name of Object.keys(process.env)) if (/^(?:ANTHROPIC|CLAUDE|OPENAI)/.test(name)) delete process.env[name];

const root = resolve(home);
const profile = join(root, 'profile');
const folder = join(root, 'shop');
/** Both folders are made anew: nobody's own may be taken for them. */
const mark = join(profile, 'made-for-endings');
const COMMITS = 120;
// With a setting of its own Codex works apart from the server that all others share: it can tell its conversation.
const AGENTS = ['claude', 'claude', 'codex -c thread_unload_delay_secs=0'];
const WAYS = ['window', 'quit', 'hang-up', 'kill', 'tabs', 'idle window'];
const faults = [];
// Each window has one.
process.setMaxListeners(0);
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1));
process.on('exit', () => processes().forEach(({ pid }) => process.kill(pid, 'SIGKILL')));

const git = (...args) => execFileSync('git', ['-C', folder, ...args], { encoding: 'utf8', stdio: 'pipe' }).trim();

function makeProject() {
  const taken = [profile, folder].find((place) => existsSync(place) && !existsSync(mark));
  if (taken) throw new Error(`${taken} was not made by this program: name another home.`);
  rmSync(folder, { recursive: true, force: true });
  rmSync(profile, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  mkdirSync(profile);
  writeFileSync(mark, '');
  writeFileSync(join(profile, 'worktree-agent.json'), '{ "on": false }');
  const upload = 'node -e "setInterval(() => console.log(Date.now()), 1000)"';
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ name: 'shop', scripts: { upload } }));
  writeFileSync(join(folder, 'ask.sh'), 'read -p "Deploy? " answer\n');
  git('init', '--quiet', '--initial-branch', 'main');
  git('config', 'user.name', 'A');
  git('config', 'user.email', 'a@example.com');
  git('add', '.');
  git('commit', '--quiet', '--message', 'Begin');
  git('checkout', '--quiet', '-b', 'topic');
  for (let at = 0; at < COMMITS; at++) {
    writeFileSync(join(folder, `${at}.txt`), `${at}\n`);
    git('add', '.');
    git('commit', '--quiet', '--message', `Step ${at}`);
  }
  git('tag', 'begun');
  git('checkout', '--quiet', 'main');
  git('commit', '--quiet', '--allow-empty', '--message', 'Meanwhile');
  git('checkout', '--quiet', 'topic');
  const file = join(root, '.claude.json');
  const known = JSON.parse(readFileSync(file, 'utf8'));
  known.projects = { ...known.projects, [folder]: { hasTrustDialogAccepted: true } };
  writeFileSync(file, JSON.stringify(known));
  const settings = join(root, '.codex/config.toml');
  const trust = `[projects."${folder}"]\ntrust_level = "trusted"\n`;
  if (!readFileSync(settings, 'utf8').includes(trust)) appendFileSync(settings, `\n${trust}`);
}

/** Whatever this Tarvik started, however far from it, has its profile in its environment. */
function processes() {
  return readdirSync('/proc').flatMap((pid) => {
    try {
      if (!/^\d+$/.test(pid) || !readFileSync(`/proc/${pid}/environ`, 'utf8').includes(`TARVIK_USER_DATA=${profile}\0`))
        return [];
      const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim();
      return command
        ? [{ pid: Number(pid), command, state: /^State:\s+(\w)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))[1] }]
        : [];
    } catch {
      return [];
    }
  });
}
/** The real programs, not the scripts that lead to them. */
const agents = () =>
  processes().filter(({ command }) => /\/claude(?: |$)|codex\.js/.test(command) && !/app-server/.test(command));

async function until(what, check, limit = 90_000) {
  for (const end = Date.now() + limit; Date.now() < end; await sleep(250)) {
    const value = await Promise.resolve(check()).catch(() => null);
    if (value) return value;
  }
  throw new Error(`${what}: not within ${limit / 1000} s`);
}

/** In the page */
const shellsIn = ({ ask }) => ask(() => tarvik.terminal.activity());
const type = ({ ask }, id, text) => ask((id, text) => tarvik.terminal.write(id, text), id, text);
const screenOf = ({ ask }, id) => ask(async (id) => (await tarvik.terminal.screen(id)).lines.join('\n'), id);
const sessions = ({ ask }) =>
  ask(() =>
    Object.values(JSON.parse(localStorage['tarvik.shells.restore'] ?? '{}'))
      .flatMap(({ session }) => session ?? [])
      .sort(),
  );
const question = ({ ask }) =>
  ask(() => document.querySelector('dialog[open], [role="alertdialog"], [role="dialog"]')?.textContent ?? '');
const press = ({ ask }, label) =>
  ask((label) => {
    const found = [...document.querySelectorAll('button')].find((button) =>
      (button.title || button.ariaLabel || button.textContent).trim().startsWith(label),
    );
    found?.click();
    return found !== undefined;
  }, label);

/** For whoever has to find out what went wrong. */
async function screens(window) {
  const shown = [`Conversations: ${await sessions(window)}`];
  for (const { id, agent } of await shellsIn(window)) {
    const lines = (await screenOf(window, id)).split('\n').filter((line) => line.trim());
    shown.push(`--- ${id} ${agent}`, ...lines.slice(-8));
  }
  return ['', ...shown].join('\n    ');
}

async function newShell(window) {
  const before = (await shellsIn(window)).map(({ id }) => id);
  await until('a new shell', () => press(window, 'New Terminal'));
  const { id } = await until('a new shell', async () =>
    (await shellsIn(window)).find(({ id }) => !before.includes(id)),
  );
  await until('a prompt', async () => /[#$] *$/.test((await screenOf(window, id)).trimEnd()));
  return id;
}

async function startAgents(window) {
  for (const agent of AGENTS) {
    const id = await newShell(window);
    await type(window, id, `${agent}\r`);
    await until(`${agent} is ready`, async () => /❯|›/.test(await screenOf(window, id)));
    await sleep(3_000);
    await type(window, id, 'hello');
    // Which may have shown its prompt before it took any key.
    await until(`${agent} answers`, async () => {
      await type(window, id, '\r');
      await sleep(3_000);
      return (await screenOf(window, id)).includes('You said hello');
    });
  }
  return until('every conversation is known', async () => {
    const known = await sessions(window);
    return known.length === AGENTS.length && known;
  });
}

/** Answers what is to outlive Tarvik. */
async function workIn(window) {
  for (const { id, agent } of await shellsIn(window)) {
    if (agent !== 'claude') continue;
    await type(window, id, 'run sleep 60');
    await sleep(300);
    await type(window, id, '\r');
  }
  const shell = await newShell(window);
  await type(window, shell, `nohup sleep 45 > /dev/null & sleep 700\r`);
  await until('sleep runs', async () =>
    (await shellsIn(window)).some(({ id, atWork }) => id === shell && atWork === 'sleep'),
  );
  await type(window, shell, '\x1a');
  await sleep(500);
  await type(window, shell, '. ./ask.sh\r');
  await until('the script asks', async () =>
    (await shellsIn(window)).some(({ id, atPrompt }) => id === shell && !atPrompt),
  );
  await window.ask(async () => {
    const task = (await tarvik.getTasks()).find(({ name }) => name.includes('upload'));
    const started = await tarvik.runTask(task.id);
    if (!started.ok) throw new Error(started.error);
  });
  await until('the upload runs', () => processes().some(({ command }) => command.includes('setInterval')));
  return shell;
}

const isRebasing = () => existsSync(join(folder, '.git/rebase-merge'));
const isRebased = () => git('merge-base', 'main', 'topic') === git('rev-parse', 'main');

/** Every commit is there, on its new ground, though Tarvik ended in the middle. */
async function checkCommits(window) {
  if (isRebasing()) {
    const went = await window.ask(() => tarvik.git.rebaseContinue());
    if (isRebasing()) throw new Error(`the rebase does not go on: ${JSON.stringify(went)}`);
  }
  const left = Number(git('rev-list', '--count', 'main..topic'));
  if (left !== COMMITS || !isRebased())
    throw new Error(`${left} of ${COMMITS} commits are left, moved: ${isRebased()}`);
  git('checkout', '--quiet', '--force', 'topic');
  git('reset', '--quiet', '--hard', 'begun');
}

/** As a person does: one question about all that is at work, and then nothing of it is left. */
async function closeTabs(window) {
  await press(window, 'Close All Tabs');
  await until('the question about the tabs', async () => /^Close .*tab/.test((await question(window)).trim()));
  await press(window, 'Close and Stop');
  await until('the tabs are closed', async () => (await shellsIn(window)).length === 0);
}

async function endBy(way, window) {
  const { program, display } = window;
  const ended = new Promise((resolve) => program.once('exit', resolve));
  const signal = { quit: 'SIGTERM', 'hang-up': 'SIGHUP', kill: 'SIGKILL' }[way];
  if (way === 'tabs') {
    await closeTabs(window);
    await sleep(10_000);
    lookAtRest(
      'after its tabs were closed',
      (command) => !/main\.js|-host|chrom|setInterval|npm|rebase|git|sh -c/.test(command),
    );
    program.kill('SIGTERM');
  } else if (signal) program.kill(signal);
  else {
    const run = (...args) =>
      execFileSync('wmctrl', args, { env: { ...process.env, DISPLAY: display }, encoding: 'utf8' });
    const close = () => run('-ic', run('-l').split(' ', 1)[0]);
    close();
    if (way === 'window') {
      const asked = await until(
        'the question',
        async () => /still running/.test(await question(window)) && question(window),
        20_000,
      );
      for (const name of ['upload', 'Claude Code', 'Codex'])
        if (!asked.includes(name)) faults.push(`${name} is not asked about: ${asked}`);
      await press(window, 'Close and Stop');
    }
  }
  if ((await Promise.race([ended, sleep(30_000, 'late')])) === 'late') {
    faults.push(`${way}: Tarvik has not ended: ${await question(window).catch(() => '')}`);
    program.kill('SIGKILL');
  }
}

function lookAtRest(when, counts = () => true) {
  const left = processes().filter(({ command }) => !/^sleep 45|codex.* app-server/.test(command) && counts(command));
  for (const { pid, command, state } of left) faults.push(`${when}: left ${pid} (${state}) ${command.slice(0, 100)}`);
  return left;
}

makeProject();
let manager;
let conversations = [];
/** How many stood there at the end of the last round. */
let tabs = 0;
let hasRebased = false;
for (let round = 0; round < Number(rounds); round++) {
  const way = WAYS[round % WAYS.length];
  const known = faults.length;
  const begun = Date.now();
  let window;
  try {
    window = await openOwnWindow(root, { folder, shell: '/bin/bash' });
    manager ??= spawn('openbox', { env: { ...process.env, DISPLAY: window.display }, stdio: 'ignore' });
    await window.ask(
      () =>
        (localStorage['tarvik.tour.seen'] =
          '["projects","worktrees","new-worktree","search","branch","commit","git","devices","run","ledgra","agents"]'),
    );
    await until('every tab is back', async () => (await shellsIn(window)).length >= tabs);
    if (hasRebased) await checkCommits(window);
    hasRebased = false;
    if (conversations.length === 0) conversations = await startAgents(window);
    else {
      await until('every agent is back', async () => {
        const back = (await shellsIn(window)).filter(({ agent }) => agent);
        return back.length === conversations.length && agents().length >= conversations.length;
      });
      await until(`${conversations} are back`, async () => `${await sessions(window)}` === `${conversations}`);
    }
    if (way === 'idle window') {
      await closeTabs(window);
      conversations = [];
      // One shell in another has nothing to lose.
      await type(window, await newShell(window), 'sh\r');
    } else {
      await workIn(window);
      void window.ask(() => tarvik.git.rebase('main')).catch(() => {});
      await until('the rebase begins', () => isRebasing() || isRebased());
      hasRebased = true;
      await sleep(Math.random() * 500);
    }
    tabs = way === 'tabs' ? 0 : (await shellsIn(window)).length;
    await endBy(way, window);
    if (way === 'tabs') conversations = [];
    await sleep(10_000);
    for (const { pid } of lookAtRest(way)) process.kill(pid, 'SIGKILL');
  } catch (error) {
    const shown = window ? await screens(window).catch(() => '') : '';
    faults.push(`${way}: ${error.message}${shown}`);
    conversations = [];
    tabs = 0;
    hasRebased = false;
    for (const { pid } of processes()) process.kill(pid, 'SIGKILL');
    makeProject();
  }
  const news = faults.slice(known);
  console.log(
    `${round + 1} ${way}, ${Math.round((Date.now() - begun) / 1000)} s: ${news.length ? news.join('\n  ') : 'all well'}`,
  );
}
manager?.kill();
console.log(`${rounds} rounds, ${faults.length} faults`);
process.exit(faults.length ? 1 : 0);
