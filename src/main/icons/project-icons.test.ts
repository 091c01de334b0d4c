import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { crc32 } from 'node:zlib';
import sharp, { type Color } from 'sharp';
import { expect, test } from 'vitest';
import { gradleModules } from './android-icons.ts';
import { inspectIcon } from './inspect-icon.ts';
import { readmeLogo } from './logos.ts';
import { ProjectIcons } from './project-icons.ts';

const square = (background: Color, side = 80) =>
  sharp({ create: { width: side, height: side, channels: 4, background } })
    .png()
    .toBuffer();
const RIGHT = await square('#0000ff');
const WRONG = await square('#ff0000');
const BLANK = await square('#ffffff00');
const svg = (color: string) => `<svg xmlns="http://www.w3.org/2000/svg"><path fill="${color}" d="M0 0h9v9z"/></svg>`;
const vector = (path: string) =>
  `<vector android:viewportWidth="108" android:viewportHeight="108"><path android:fillColor="#0000FF" android:pathData="${path}"/></vector>`;
const launcher = (name: string) => `<adaptive-icon><foreground android:drawable="@drawable/${name}"/></adaptive-icon>`;

type Tree = Record<string, string | Buffer>;

function project(tree: Tree): string {
  const root = join(mkdtempSync(join(tmpdir(), 'tarvik-icons-')), 'shop');
  mkdirSync(root);
  for (const [path, content] of Object.entries(tree)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), content);
  }
  return root;
}

const icons = () => new ProjectIcons(inspectIcon);

/** "blue tile", "red glyph" and so on. */
async function seen(root: string): Promise<string | null> {
  const icon = await icons().iconFor(root);
  if (!icon) return null;
  const picture = Buffer.from(icon.url.split(',')[1]!, 'base64');
  const [red, , blue] = await sharp(picture).resize(1, 1).removeAlpha().raw().toBuffer();
  return `${blue! > red! ? 'blue' : 'red'} ${icon.shape}`;
}

const manifest = '<manifest><application android:icon="@mipmap/launcher"/></manifest>';
const app = {
  'settings.gradle': "include ':lib', ':app'",
  'app/build.gradle': "apply plugin: 'com.android.application'",
};

test.each<[string, string | null, Tree]>([
  [
    'an Android app: its drawn foreground before any picture',
    'blue glyph',
    {
      ...app,
      'app/src/main/AndroidManifest.xml': manifest,
      'app/src/main/res/mipmap-anydpi-v26/launcher.xml': launcher('front'),
      'app/src/main/res/drawable/front.xml': vector('M20,20h60v60h-60z'),
      'app/src/main/res/mipmap-xxhdpi/launcher.png': WRONG,
    },
  ],
  [
    'an Android app of older days: the densest picture',
    'blue tile',
    {
      ...app,
      'app/src/main/AndroidManifest.xml': manifest,
      'app/src/main/res/mipmap-hdpi/launcher.png': WRONG,
      'app/src/main/res/mipmap-xxxhdpi/launcher.png': RIGHT,
    },
  ],
  [
    'a new Android project: not the robot that all begin with',
    'blue tile',
    {
      ...app,
      'app/src/main/AndroidManifest.xml': manifest,
      'app/src/main/res/mipmap-anydpi-v26/launcher.xml': launcher('front'),
      'app/src/main/res/drawable/front.xml': vector('M65.3,45.828l3,3'),
      'app/src/main/res/mipmap-xxhdpi/launcher.png': WRONG,
      'logo.png': RIGHT,
    },
  ],
  [
    'Flutter',
    'blue glyph',
    {
      'pubspec.yaml': 'flutter_launcher_icons:\n  image_path: "a.png" # all\n  adaptive_icon_foreground: art/b.png\n',
      'a.png': WRONG,
      'art/b.png': RIGHT,
    },
  ],
  ['Expo', 'blue tile', { 'app.json': '{"expo":{"icon":"./x/a.png"}}', 'x/a.png': RIGHT, 'logo.png': WRONG }],
  [
    'an Apple app: its own set before that of its widget',
    'blue tile',
    {
      'Widget/Assets.xcassets/AppIcon.appiconset/a.png': WRONG,
      'Shop/Assets.xcassets/AppIcon.appiconset/Contents.json':
        '{"images":[{"size":"20x20","scale":"2x","filename":"s.png"},{"size":"1024x1024","filename":"b.png"}]}',
      'Shop/Assets.xcassets/AppIcon.appiconset/s.png': WRONG,
      'Shop/Assets.xcassets/AppIcon.appiconset/b.png': RIGHT,
    },
  ],
  [
    'a layered Apple icon before a set',
    'blue glyph',
    {
      'A/AppIcon.icon/icon.json':
        '{"groups":[{"hidden":true,"layers":[{"image-name":"r.svg"}]},{"layers":[{"image-name":"b.svg"}]}]}',
      'A/AppIcon.icon/Assets/r.svg': svg('red'),
      'A/AppIcon.icon/Assets/b.svg': svg('blue'),
      'A/Assets.xcassets/AppIcon.appiconset/a.png': WRONG,
    },
  ],
  [
    'Tauri',
    'blue tile',
    {
      'src-tauri/tauri.conf.json': '{"bundle":{"icon":["icons/32x32.png","icons/128x128@2x.png"]}}',
      'src-tauri/icons/32x32.png': WRONG,
      'src-tauri/icons/128x128@2x.png': RIGHT,
    },
  ],
  [
    'Tauri, whose settings are no JSON',
    'blue tile',
    { 'src-tauri/Tauri.toml': '', 'src-tauri/icons/icon.png': RIGHT },
  ],
  [
    'a browser extension',
    'blue tile',
    { 'manifest.json': '{"manifest_version":3,"icons":{"16":"s.png","128":"b.png"}}', 's.png': WRONG, 'b.png': RIGHT },
  ],
  [
    'a desktop app: the picture beside the one for its system',
    'blue tile',
    { 'package.json': '{"build":{"icon":"build/app.icns"}}', 'build/app.icns': 'damaged', 'build/icon.png': RIGHT },
  ],
  [
    'a site by its layout',
    'blue glyph',
    { 'src/app/layout.tsx': '', 'src/app/icon.svg': svg('blue'), 'public/logo.svg': svg('red') },
  ],
  [
    'a site by its manifest, then by its page',
    'blue tile',
    {
      'public/site.webmanifest':
        '{"icons":[{"src":"https://example.com/a.png","sizes":"any"},{"src":"/i/b.png","sizes":"192x192"}]}',
      'public/i/b.png': RIGHT,
      'index.html': '<link rel="icon" href="c.png">',
      'c.png': WRONG,
    },
  ],
  ['a page', 'blue tile', { 'index.html': "<LINK href='b.png?v=2' rel='shortcut icon'>", 'b.png': RIGHT }],
  ['a logo by the name of the project', 'blue tile', { 'art/Shop-512.png': RIGHT, 'art/other.png': WRONG }],
  [
    'a README',
    'blue tile',
    { 'README.md': '![x](a.png)\n![y](pics/my-logo.png)', 'a.png': WRONG, 'pics/my-logo.png': RIGHT },
  ],
  [
    'an app inside: its icon when the folder has none',
    'blue tile',
    { 'apps/desktop/package.json': '{"icon":"b.png"}', 'apps/desktop/b.png': RIGHT, 'tests/page/logo.png': WRONG },
  ],
  ['what cannot be seen, is damaged or empty', null, { 'logo.png': BLANK, 'icon.png': 'no picture', 'logo.svg': '' }],
])('%s', async (_, expected, tree) => {
  expect(await seen(project(tree))).toBe(expected);
});

test('only what lies in the project is shown', async () => {
  const outside = project({ 'secret.png': RIGHT });
  const root = project({ 'package.json': JSON.stringify({ icon: join(outside, 'secret.png') }) });
  symlinkSync(join(outside, 'secret.png'), join(root, 'logo.png'));
  expect(await seen(root)).toBeNull();
});

test('a look counts for ten minutes', async () => {
  const finder = icons();
  const root = project({});
  expect(await finder.iconFor(root)).toBeNull();
  writeFileSync(join(root, 'logo.png'), RIGHT);
  expect(await finder.iconFor(root)).toBeNull();
});

test.each([
  ['stands for one kept elsewhere', 'version https://git-lfs.github.com/spec/v1\noid sha256:4d7a\nsize 12345\n'],
  ['was cut off', svg('#00f').slice(0, 60)],
  ['draws nothing', '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"/>'],
])('an SVG that %s is no picture', async (_, logo) => {
  const root = project({ 'logo.svg': logo, 'playground/package.json': '{}' });
  writeFileSync(join(root, 'playground/logo.svg'), svg('#f00'));
  expect(await icons().iconFor(root)).toBeNull();
  writeFileSync(join(root, 'logo.png'), RIGHT);
  expect((await icons().iconFor(root))!.url).toContain('image/png');
});

test('an SVG without a colour of its own takes that of the panel', async () => {
  const drawn = async (path: string) => {
    const text = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9">${path}</svg>`;
    const icon = await icons().iconFor(project({ 'logo.svg': text }));
    return Buffer.from(icon!.url.split(',')[1]!, 'base64').toString();
  };
  expect(await drawn('<path d="M0 0h9v9z"/>')).toMatch(/fill="currentColor"><style>:root\{color:/);
  expect(await drawn('<path stroke="currentColor" fill="none" d="M0 5h9"/>')).toContain('><style>:root{color:');
  expect(await drawn('<path fill="#123" d="M0 0h9v9z"/>')).not.toContain('<style>');
});

test.each([
  ['logo.svg', svg('#fff'), 'light'],
  ['logo.svg', svg('#161616'), 'dark'],
  ['logo.svg', svg('#0000ff'), undefined],
  // It follows the theme.
  ['logo.svg', svg('currentColor'), undefined],
  ['logo.png', await square('#fafafa'), 'light'],
  ['logo.png', await square('#808080'), undefined],
])('a %s that a panel of its own colour would hide says so (%#)', async (name, picture, ink) => {
  expect((await icons().iconFor(project({ [name]: picture })))!.ink).toBe(ink);
});

test('pictures of other systems are read, and cut to what one sees', async () => {
  const dot = await sharp({ create: { width: 300, height: 300, channels: 4, background: '#0000' } })
    .composite([{ input: await square('#0000ff', 30), left: 200, top: 100 }])
    .png()
    .toBuffer();
  const entry = (kind: string, data: Buffer) => {
    const head = Buffer.from(`${kind}....`);
    head.writeUInt32BE(data.length + 8, 4);
    return Buffer.concat([head, data]);
  };
  const icns = Buffer.concat([Buffer.from('icns....'), entry('ic07', await square('#ff0000', 20)), entry('ic08', dot)]);
  const ico = Buffer.alloc(22);
  ico.set([0, 0, 1, 0, 1, 0]);
  ico.writeUInt32LE(dot.length, 14);
  ico.writeUInt32LE(22, 18);
  for (const picture of [dot, icns, Buffer.concat([ico, dot])]) {
    const icon = await inspectIcon(picture);
    const { width, height } = await sharp(icon!.png).metadata();
    expect([icon!.background, width === height, width! < 30]).toEqual([false, true, true]);
  }
  // A length of nothing would be read for ever.
  expect(await inspectIcon(Buffer.from('icns....ic08\0\0\0\0')).catch(() => null)).toBeNull();
});

test('a picture that was made to stop everything is no icon, or a small one', async () => {
  // A list that names one picture ten thousand times takes minutes where each is read.
  const times = 10_000;
  const list = Buffer.alloc(6 + 16 * times);
  const bitmap = Buffer.alloc(40 + 256 * 256 * 4, 0xff);
  bitmap.fill(0, 0, 40);
  for (const [at, value] of [40, 256, 512, 1 | (32 << 16)].entries()) bitmap.writeUInt32LE(value, 4 * at);
  list.set([0, 0, 1, 0, times & 255, times >> 8]);
  for (let at = 6; at < list.length; at += 16) {
    list.writeUInt32LE(bitmap.length, at + 8);
    list.writeUInt32LE(list.length, at + 12);
  }
  expect(await inspectIcon(Buffer.concat([list, bitmap]))).toMatchObject({ background: true, ink: 'light' });
  const tall = Buffer.from(await square('#0000ff'));
  tall.writeUInt32BE(1_000_000, 20);
  tall.writeUInt32BE(crc32(tall.subarray(12, 29)), 29);
  await expect(inspectIcon(tall)).rejects.toThrow('pixel limit');

  // Six levels of ten each.
  const levels = Array.from({ length: 6 }, (_, at) => `<g id="g${at + 1}">${`<use href="#g${at}"/>`.repeat(10)}</g>`);
  const drawing = (body: string) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9">${body}</svg>`;
  const nested = drawing(`<defs><path id="g0" fill="#00f" d="M0 0h9v9z"/>${levels.join('')}</defs><use href="#g4"/>`);
  const kinds = [nested, drawing('<path fill="#00f" d="M0 0h9v9z"/><use href="#x"/>')].map(async (text) => {
    const icon = await icons().iconFor(project({ 'logo.svg': text }));
    return icon?.url.split(';')[0];
  });
  expect(await Promise.all(kinds)).toEqual(['data:image/png', 'data:image/svg+xml']);
});

test('what strangers wrote is read in one go', () => {
  // Each of these takes minutes where a search begins anew at every place.
  const long = (piece: string) => piece.repeat(500_000 / piece.length);
  expect(gradleModules(long('include('))).toEqual([]);
  for (const piece of ['<img ', '![', '![](', '<img src="', 'logo']) expect(readmeLogo(long(piece))).toBeUndefined();
});
