import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Page } from '../../src/desktop/channels.ts';
import { Desktop } from '../../src/desktop/desktop.ts';
import { PageDriver } from '../../src/desktop/driver.ts';

/**
 * The window layer in a real window, with a page of its own and a real keyboard: what a browser does by itself never
 * shows when its keys come over the debugging pipe.
 */
const root = mkdtempSync(join(tmpdir(), 'own-window-'));
const opened = join(root, 'opened');
const inherited = { PATH: process.env.PATH, DISPLAY: process.env.DISPLAY };
const ends: (() => void)[] = [];
const saved: number[] = [];
/** Whether a program that is started now waits for the end of this one. */
const holdsNext = () => readdirSync(join(root, 'profile')).includes('ending');
const held: boolean[] = [];
let manager: ChildProcess;
let desktop: Desktop;
let page: PageDriver;

const PAGE = `<!doctype html><html><head><title>Fixture</title></head><body>
  <input id="field" style="position:fixed; left:0; top:0; width:400px; height:40px">
  <a id="here" href="http://example.com/here" style="position:fixed; left:0; top:100px">here</a>
  <a id="new" href="http://example.com/new" target="_blank" style="position:fixed; left:0; top:200px">new</a>
  <script src="/page.js"></script></body></html>`;
const SCRIPT = `
  let unsaved = '';
  document.querySelector('#field').oninput = () => { unsaved = 'x'.repeat(8e6); };
  onbeforeunload = (event) => { if (unsaved) event.preventDefault(); };
  addEventListener('leave', (event) => event.detail.waitUntil((async () => {
    if (unsaved) await tarvik.saveFile('/any', unsaved);
    unsaved = '';
    return !globalThis.refused;
  })()));`;

/** Answers Enter with how often it was loaded. */
const DIALOG = `<!doctype html><html><head></head><body><input autofocus><script src="/dialogs.js"></script></body></html>`;
const DIALOG_SCRIPT = `
  const socket = new WebSocket(location.origin.replace('http', 'ws') + '/.dialogs');
  const loads = sessionStorage.loads = Number(sessionStorage.loads ?? 0) + 1;
  let id;
  socket.onmessage = ({ data }) => ([[{ id }]] = JSON.parse(data));
  addEventListener('keydown', ({ key }) => key === 'Enter' && socket.send(JSON.stringify([[{ answer: loads, id }]])));`;

const run = (program: string, ...args: string[]) => execFileSync(program, args, { encoding: 'utf8' });
const press = (...keys: string[]) => run('xdotool', 'key', '--delay', '30', ...keys);
const windows = () => run('xdotool', 'search', '--onlyvisible', '--class', 'Fixture').trim().split('\n');
const click = (x: number, y: number) =>
  run('xdotool', 'mousemove', '--window', windows()[0]!, String(x), String(y), 'click', '1');
const until = (check: () => unknown) => vi.waitFor(check, { timeout: 60_000, interval: 50 });
const openedLinks = () => (existsSync(opened) ? readFileSync(opened, 'utf8').trim().split('\n') : []);

beforeAll(async () => {
  const display = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1400x900x24'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  ends.push(() => display.kill());
  process.env.DISPLAY = `:${await new Promise((resolve) => display.stdout!.once('data', (text) => resolve(String(text).trim())))}`;
  manager = spawn('openbox', { stdio: 'ignore' });
  ends.push(() => manager.kill());

  const programs = join(root, 'bin');
  const pages = join(root, 'pages');
  for (const folder of [programs, pages]) mkdirSync(folder);
  writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`);
  chmodSync(join(programs, 'xdg-open'), 0o755);
  process.env.PATH = `${programs}:${process.env.PATH}`;
  writeFileSync(join(pages, 'index.html'), PAGE);
  writeFileSync(join(pages, 'page.js'), SCRIPT);
  writeFileSync(join(pages, 'dialogs.html'), DIALOG);
  writeFileSync(join(pages, 'dialogs.js'), DIALOG_SCRIPT);

  desktop = new Desktop({
    name: 'Fixture',
    version: '1.0.0',
    pages,
    script: resolve(import.meta.dirname, '../../out/bridge/bridge.js'),
    ground: { dark: '#123456', light: '#abcdef' },
    sections: { dark: '#123456', light: '#abcdef' },
    unseen: false,
    policy: () => ({ 'default-src': "'self'", 'style-src': "'unsafe-inline'" }),
  });
  desktop.folders.profile = join(root, 'profile');
  desktop.channels.listen('terminal:connect', () => {});
  desktop.channels.handle('files:save', (_page, _path, content) => {
    saved.push((content as string).length);
    held.push(holdsNext());
    return { ok: true };
  });
  await desktop.start();
  await desktop.open();
  page = new PageDriver(desktop.window!);
  await page.loaded;
  await until(() => expect(windows()).toHaveLength(1));
  // Nobody has clicked yet: a new window has the keyboard, and its page gets every key.
  await page.run('addEventListener("keydown", () => (globalThis.mark = 1))');
  await until(async () => {
    press('Shift_L');
    expect(await page.run('globalThis.mark')).toBe(1);
  });
});

afterAll(async () => {
  await desktop?.end();
  for (const end of ends) end();
  Object.assign(process.env, inherited);
  if (inherited.DISPLAY === undefined) delete process.env.DISPLAY;
});

test('a browser keeps its habits to itself', async () => {
  await page.run('addEventListener("keydown", (event) => event.key === "h" && event.stopPropagation())');
  // What it does with a key may show later, as the developer tools do.
  await page.run(`globalThis.left = [], addEventListener('keydown', (event) => setTimeout(() => {
    if (!event.defaultPrevented && !/Control|Shift|Alt/.test(event.key)) left.push(event.key);
  }), true)`);
  const keys =
    'ctrl+w ctrl+r F5 ctrl+F5 ctrl+s ctrl+p ctrl+f ctrl+g ctrl+o ctrl+n ctrl+t ctrl+j ctrl+h ctrl+u ctrl+d ctrl+l ctrl+F4';
  press(
    ...keys.split(' '),
    ...'ctrl+shift+n ctrl+shift+w ctrl+shift+c F1 F3 F6 F7 F10 F12 alt+Left alt+Home ctrl+plus ctrl+minus ctrl+0'.split(
      ' ',
    ),
  );
  // Where no Latin letter stands on a key, the browser goes by its place.
  run('setxkbmap', 'ru');
  press(...'ctrl+Cyrillic_tse ctrl+Cyrillic_er ctrl+Cyrillic_ka ctrl+shift+Cyrillic_ES'.split(' '));
  run('setxkbmap', 'us');
  click(300, 400);
  await until(async () => expect(await page.run('document.hasFocus()')).toBe(true));
  expect(await page.run('left')).toEqual([]);
  expect(await page.run('[mark, devicePixelRatio, innerWidth]')).toEqual([1, 1, 1280]);
  expect(windows()).toHaveLength(1);
});

test('a window is made narrower, step by step, and then as wide as it was', async () => {
  const size = () => page.run('[innerWidth, innerHeight]');
  const before = (await size()) as [number, number];
  for (const width of [1000, 900, null]) {
    await page.setWidth(width);
    expect(await size()).toEqual([width ?? before[0], before[1]]);
  }
});

test('nor does it have any in a dialog', async () => {
  const asked = desktop.dialogs.message({ message: 'Which?', buttons: ['This'], standard: 0, cancel: -1 });
  const focused = () => page.run('document.activeElement.tagName');
  await until(async () => expect(await focused()).toMatch(/DIALOG|IFRAME/));
  const keys =
    'ctrl+w ctrl+h ctrl+j ctrl+n ctrl+r F5 ctrl+shift+Delete shift+Escape ctrl+shift+t ctrl+shift+g XF86Back XF86Reload';
  // Before its page is there, and after.
  press(...keys.split(' '));
  await until(async () => expect(await focused()).toBe('IFRAME'));
  press(...keys.split(' '));
  // It hears nobody before its page is there.
  await until(async () => {
    press('Return');
    expect(await Promise.race([asked, null])).toBe(1);
  });
  expect(await page.run('globalThis.mark')).toBe(1);
  expect(windows()).toHaveLength(1);
});

test('text fields keep their keys', async () => {
  click(200, 20);
  press('a', 'b', 'c', 'ctrl+a', 'ctrl+x', 'd', 'ctrl+v', 'ctrl+z');
  await until(async () => expect(await page.run('field.value')).toBe('d'));
  await page.run('unsaved = ""');
});

test('texts and pictures go over the clipboard of the desktop', async () => {
  const { clipboard } = desktop;
  await clipboard.writeText('Grüße,\nzwei Zeilen ');
  expect(await clipboard.readText()).toBe('Grüße,\nzwei Zeilen ');
  expect(await clipboard.readImage()).toBeNull();
  const picture = await page.picture();
  await clipboard.writeImage(picture);
  expect(Buffer.from((await clipboard.readImage())!)).toEqual(picture);
  expect(await clipboard.readText()).toBe('');
  // A menu that pastes must not make the browser ask.
  const state = 'navigator.permissions.query({ name: "clipboard-read" }).then(({ state }) => state)';
  expect(await page.run(state)).toBe('granted');
});

test('links leave the page where it is', async () => {
  click(10, 105);
  click(10, 205);
  await until(() => expect(openedLinks()).toEqual(['http://example.com/new']));
  expect(await page.run('[location.host, globalThis.mark]')).toEqual(['ui.fixture.localhost', 1]);
  expect(windows()).toHaveLength(1);
});

test('of two small windows the one that is kept in front stays there, while another has the keyboard', async () => {
  const open = async (title: string) => {
    const opened = new Promise<Page>((resolve) => desktop.on('opened', (page) => page.path !== '/' && resolve(page)));
    await desktop.sides.open(desktop.addressOf('index.html', { beside: title }), { width: 380, height: 500 });
    const beside = await opened;
    await beside.ask('title', title);
    return beside;
  };
  const main = windows()[0]!;
  const beside = [await open('Phone (A)'), await open('Phone (B)')];
  const inFront = () => run('xprop', '-root', '_NET_CLIENT_LIST_STACKING').trim().split(/, | /).at(-1)!;
  const nameOf = (id: string) => run('xdotool', 'getwindowname', id).trim();
  await until(async () => expect(await desktop.sides.keepOnTop('Phone (A)', true)).toBe(true));
  expect(await desktop.sides.keepOnTop('Phone', true)).toBe(false);
  run('xdotool', 'windowactivate', '--sync', main);
  await until(() => expect([nameOf(inFront()), run('xdotool', 'getactivewindow').trim()]).toEqual(['Phone (A)', main]));
  for (const page of beside) await desktop.sides.close(page);
  await until(() => expect(windows()).toHaveLength(1));
});

function loseConnections() {
  const network = run('ps', '-axo', 'pid=,command=')
    .split('\n')
    .find((line) => line.includes(join(root, 'profile')) && line.includes('network.mojom.NetworkService'));
  process.kill(parseInt(network!), 'SIGKILL');
}

test('a page that lost its connections comes back by itself, with its work in safety', async () => {
  click(200, 20);
  press('a');
  await until(async () => expect(await page.run('field.value')).toMatch(/a/));
  await page.run('globalThis.mark = 1');
  saved.length = 0;
  loseConnections();
  await until(async () => expect(await page.run('document.readyState + typeof mark')).toBe('completeundefined'));
  expect(saved).toEqual([8e6]);
  expect(await page.run('document.querySelector("#ended")')).toBeNull();
  saved.length = 0;
});

test('one that stays, for its work could not be saved, can still be asked', async () => {
  await page.run('globalThis.refused = true');
  click(200, 20);
  press('a');
  loseConnections();
  await until(() => expect(saved).toEqual([8e6]));
  const asked = desktop.dialogs.message({ message: 'Which?', buttons: ['This'], standard: 0, cancel: -1 });
  await until(async () => {
    press('Return');
    expect(await Promise.race([asked, null])).not.toBeNull();
  });
  await page.run('globalThis.refused = false');
  saved.length = 0;
});

test('a page brings its work to safety before it is reloaded, and before its window closes', async () => {
  held.length = 0;
  const type = async () => {
    click(200, 20);
    press('a');
    await until(async () => expect(await page.run('field.value')).toMatch(/a/));
  };
  await type();
  await page.run('globalThis.mark = 1, void setTimeout(() => location.reload())');
  await until(async () => expect(await page.run('document.readyState + typeof mark')).toBe('completeundefined'));
  expect(saved).toEqual([8e6]);

  const closed = new Promise<void>((resolve) => desktop.once('closed', resolve));
  // Work that could not be saved keeps the window.
  await page.run('globalThis.refused = true');
  await type();
  press('alt+F4');
  await until(() => expect(saved).toEqual([8e6, 8e6]));
  await page.run('new Promise((resolve) => setTimeout(resolve, 500))');
  expect(windows()).toHaveLength(1);
  expect(holdsNext()).toBe(false);

  await page.run('globalThis.refused = false');
  await type();
  press('alt+F4');
  await closed;
  expect(saved).toEqual([8e6, 8e6, 8e6]);
  // Whoever opens it again while it saves finds this window, and not a new one.
  expect(held).toEqual([false, true, true]);
});

test('a window is named as the program, stands where it stood, and outlives its browser', async () => {
  const geometry = () => run('xdotool', 'getwindowgeometry', windows()[0]!).replace(/^.*/, '');
  const browser = () =>
    run('ps', '-eo', 'pid=,args=')
      .split('\n')
      .find((line) => line.includes(join(root, 'profile')) && !line.includes('--type='));
  const reopen = async () => {
    // As whoever starts the program again waits for the end of the last one: until then the browser writes down its place.
    await until(() => expect(browser()).toBeUndefined());
    // As after a crash on a machine that had another name then.
    symlinkSync('old-name-1', join(root, 'profile/browser/SingletonLock'));
    // The window manager is busy, and sees the new window late.
    manager.kill('SIGSTOP');
    const listens = once(desktop, 'opened');
    const opened = desktop.open();
    await listens;
    await Promise.race([opened, sleep(2_000)]);
    manager.kill('SIGCONT');
    await opened;
    await until(() => expect(windows()).toHaveLength(1));
  };
  await reopen();
  run('xdotool', 'windowsize', '--sync', windows()[0]!, '900', '640', 'windowmove', windows()[0]!, '210', '130');
  await until(() => expect(geometry()).toContain('900x640'));
  const restart = async () => {
    const closed = new Promise<void>((resolve) => desktop.once('closed', resolve));
    await desktop.close();
    await closed;
    await reopen();
  };
  // A small window beside it is closed last: the place of that one is not the main window's.
  // The main one may still be on its way.
  const beside = new Promise<Page>((resolve) => desktop.on('opened', (page) => page.path !== '/' && resolve(page)));
  await desktop.sides.open(desktop.addressOf('index.html', { beside: '1' }), { width: 380, height: 500 });
  await desktop.sides.close(await beside);
  await until(() => expect(windows()).toHaveLength(1));
  await restart();
  // How far the frame moves it is the window manager's affair.
  await until(() => expect(geometry()).toMatch(/Position: 21\d,1[3-9]\d .*\n.*900x640/));

  const FULL = 'Geometry: 1400x';
  // By its title bar, as most do it: the browser does not know then where the window was.
  run('xdotool', 'mousemove', '--window', windows()[0]!, '300', '-8', 'click', '--repeat', '2', '--delay', '60', '1');
  await until(() => expect(geometry()).toContain(FULL));
  await until(() => expect(existsSync(join(root, 'profile/browser/smaller-place.json'))).toBe(true));
  await restart();
  await until(() => expect(geometry()).toContain(FULL));
  await desktop.window!.toggleMaximize();
  await until(() => expect(geometry()).toContain('900x640'));
  await desktop.window!.toggleMaximize();
  await until(() => expect(geometry()).toContain(FULL));

  // Without a window manager, too.
  await desktop.window!.toggleMaximize();
  await until(() => expect(geometry()).toContain('900x640'));
  manager.kill();
  await once(manager, 'exit');
  run('xprop', '-root', '-remove', '_NET_SUPPORTING_WM_CHECK');
  const restartUnmanaged = async () => {
    await restart();
    expect(await desktop.window!.hasFrame()).toBe(false);
  };
  await restartUnmanaged();
  await desktop.window!.toggleMaximize();
  await until(() => expect(geometry()).toContain('Geometry: 1399x'));
  await restartUnmanaged();
  await until(() => expect(geometry()).toContain('Geometry: 1399x'));
  await desktop.window!.toggleMaximize();
  await until(() => expect(geometry()).toContain('900x640'));

  const lost = desktop.window;
  process.kill(parseInt(browser()!), 'SIGKILL');
  await until(() => expect([lost, null]).not.toContain(desktop.window));
  page = new PageDriver(desktop.window!);
  await page.loaded;
  expect(await page.run('location.host')).toBe('ui.fixture.localhost');
});
