/** Icons that a project's own settings name: Flutter, Expo, Tauri, browser extensions and packaged desktop apps. */
import { dirname, extname, join } from 'node:path';
import { isRecord } from '../../shared/is-record.ts';
import type { IconCandidate } from './candidates.ts';
import { member, type ProjectFiles, within, yamlValues } from './project-files.ts';

export async function* flutterCandidates(files: ProjectFiles, base: string): AsyncGenerator<IconCandidate> {
  for (const name of ['flutter_launcher_icons.yaml', 'pubspec.yaml']) {
    const text = await files.text(join(base, name));
    if (text === null) continue;
    const named = (key: string) => within(base, base, yamlValues(text, key)[0]);
    const foreground = named('adaptive_icon_foreground');
    if (foreground) yield { file: foreground, glyph: true };
    for (const key of ['image_path', 'image_path_ios', 'image_path_android']) {
      const file = named(key);
      if (file) yield { file };
    }
  }
}

export async function* expoCandidates(files: ProjectFiles, base: string): AsyncGenerator<IconCandidate> {
  for (const name of ['app.json', 'app.config.json']) {
    const json = await files.json(join(base, name));
    const app = member(json, 'expo') ?? json;
    const foreground = within(base, base, member(app, 'android', 'adaptiveIcon', 'foregroundImage'));
    if (foreground) yield { file: foreground, glyph: true };
    const icon = within(base, base, member(app, 'icon'));
    if (icon) yield { file: icon };
  }
}

export async function* tauriCandidates(files: ProjectFiles, base: string): AsyncGenerator<IconCandidate> {
  const folder = join(base, 'src-tauri');
  const settings = await files.json(join(folder, 'tauri.conf.json'));
  const listed = member(settings, 'bundle', 'icon') ?? member(settings, 'tauri', 'bundle', 'icon');
  const names = (Array.isArray(listed) ? listed : []).filter((name) => typeof name === 'string');
  const biggest = within(base, folder, biggestNamed(names));
  if (biggest) yield { file: biggest };
  for (const name of ['icon.png', '128x128@2x.png']) yield { file: join(folder, 'icons', name) };
}

/** Of pictures that say their size in their name. */
function biggestNamed(names: string[]): string | undefined {
  const pixels = (name: string) => {
    const size = /(\d+)x\d+(?:@(\d)x)?/.exec(name);
    if (size) return Number(size[1]) * Number(size[2] ?? 1);
    return name.endsWith('icon.png') ? 4096 : 0;
  };
  return names.filter((name) => name.endsWith('.png')).sort((a, b) => pixels(b) - pixels(a))[0];
}

export async function* extensionCandidates(files: ProjectFiles, base: string): AsyncGenerator<IconCandidate> {
  for (const folder of ['', 'public', 'src', 'static']) {
    const manifest = await files.json(join(base, folder, 'manifest.json'));
    if (typeof member(manifest, 'manifest_version') !== 'number') continue;
    const icon = extensionIcon(manifest);
    // A build copies what stands in "public" beside the manifest.
    for (const from of [folder, 'public']) {
      const file = within(base, join(base, from), icon);
      if (file) yield { file };
    }
  }
}

function extensionIcon(manifest: unknown): string | undefined {
  const buttons = ['action', 'browser_action', 'page_action'].map((key) => member(manifest, key, 'default_icon'));
  for (const icons of [member(manifest, 'icons'), ...buttons]) {
    if (typeof icons === 'string') return icons;
    const sized = Object.entries(isRecord(icons) ? icons : {}).filter((entry) => typeof entry[1] === 'string');
    const [biggest] = sized.sort(([a], [b]) => (parseInt(b) || 0) - (parseInt(a) || 0));
    if (biggest) return biggest[1] as string;
  }
  return undefined;
}

export async function* packageCandidates(files: ProjectFiles, base: string): AsyncGenerator<IconCandidate> {
  const json = await files.json(join(base, 'package.json'));
  const named = [member(json, 'icon'), member(json, 'build', 'icon'), member(json, 'build', 'mac', 'icon')];
  for (const name of ['electron-builder.yml', 'electron-builder.yaml']) {
    named.push(...yamlValues((await files.text(join(base, name))) ?? '', 'icon'));
  }
  for (const name of named) {
    const file = within(base, base, name);
    if (file === null) continue;
    const extension = extname(file);
    if (!['.icns', '.ico', ''].includes(extension.toLowerCase())) {
      yield { file };
      continue;
    }
    // The picture from which the system's own kind was made lies beside it.
    const stem = extension ? file.slice(0, -extension.length) : file;
    yield { file: `${stem}.png` };
    yield { file: join(dirname(file), 'icon.png') };
    yield { file: extension ? file : `${file}.icns` };
  }
}
