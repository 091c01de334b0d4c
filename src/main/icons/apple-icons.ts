/** App icons of Apple projects: the sets of their asset catalogues, and layered icon documents. */
import { stat } from 'node:fs/promises';
import { basename, dirname, extname, join, relative, sep } from 'node:path';
import { isRecord } from '../../shared/is-record.ts';
import type { IconCandidate } from './candidates.ts';
import { bareName, entries, isNoApp, member, type ProjectFiles, within } from './project-files.ts';

const DEEPEST = 6;
const MOST_FOLDERS_LISTED = 400;
const MOST_FOLDERS_WALKED = 48;
const ENOUGH_SETS = 12;

const BUNDLE = /\.(xcframework|framework|bundle|xcodeproj|xcworkspace|lproj|app|appex|playground|docc)$/;
/** Widgets, watch apps and their like bring icons of their own. */
const SIDE_TARGET =
  /(widgets?|extension|intents|clip|watch|watch(kit)? ?app|stickers|keyboard|tests|preview content)$/i;
const LIKELY = new Set('ios macos apple app apps mobile iosapp resources sources src'.split(' '));

export async function* appleCandidates(files: ProjectFiles, base: string): AsyncGenerator<IconCandidate> {
  for (const set of await appIcons(base)) {
    if (set.endsWith('.icon')) {
      const front = frontLayer(await files.json(join(set, 'icon.json')));
      const file = front && within(set, join(set, 'Assets'), front.image);
      if (file) yield { file, glyph: front.isLayered || extname(file).toLowerCase() === '.svg' };
      continue;
    }
    const largest = within(base, set, largestAppIcon(await files.json(join(set, 'Contents.json'))));
    if (largest) yield { file: largest };
    for (const file of await looseIcons(set)) yield { file };
  }
}

/** The sets of icons below a folder, the app's own first. */
async function appIcons(base: string): Promise<string[]> {
  const sets: string[] = [];
  const own = bareName(basename(base));
  const hint = (path: string) => {
    const name = bareName(basename(path));
    return name === own ? 2 : LIKELY.has(name) ? 1 : 0;
  };
  let level = [base];
  let listed = 0;
  for (let depth = 0; depth < DEEPEST && level.length > 0 && sets.length < ENOUGH_SETS; depth++) {
    const next: string[] = [];
    for (const folder of level) {
      if (++listed > MOST_FOLDERS_LISTED) break;
      const below: string[] = [];
      for (const { name, isFolder } of await entries(folder)) {
        const path = join(folder, name);
        if (!isFolder || isNoApp(name) || BUNDLE.test(name)) continue;
        if (name.endsWith('.xcassets')) {
          const inside = await entries(path);
          sets.push(...inside.filter((set) => set.name.endsWith('.appiconset')).map((set) => join(path, set.name)));
        } else if (name.endsWith('.icon')) sets.push(path);
        else below.push(path);
      }
      next.push(...below.sort((a, b) => hint(b) - hint(a)).slice(0, MOST_FOLDERS_WALKED));
    }
    level = next;
  }
  return sets
    .map((set) => ({ set, rank: rank(base, set) }))
    .sort((a, b) => a.rank - b.rank)
    .map(({ set }) => set);
}

function rank(base: string, set: string): number {
  const kind = set.endsWith('.icon') ? 0 : 3;
  const name = /^AppIcon\.(icon|appiconset)$/.test(basename(set)) ? 0 : /appicon/i.test(set) ? 1 : 2;
  const above = relative(base, dirname(dirname(set))).split(sep);
  return kind + name + (above.some((folder) => SIDE_TARGET.test(folder)) ? 6 : 0);
}

function largestAppIcon(contents: unknown): unknown {
  const images = member(contents, 'images');
  let [largest, most]: [unknown, number] = [undefined, -1];
  for (const image of Array.isArray(images) ? images : []) {
    if (typeof member(image, 'filename') !== 'string') continue;
    const read = (key: string) => parseFloat(String(member(image, key)));
    // Dark and tinted ones come with the one that people know.
    const variant = Array.isArray(member(image, 'appearances')) ? 0.5 : 1;
    const pixels = (read('size') || 1024) * (read('scale') || 1) * variant;
    if (pixels > most) [largest, most] = [member(image, 'filename'), pixels];
  }
  return largest;
}

/** The layer of an icon document that lies in front. */
function frontLayer(document: unknown): { image: string; isLayered: boolean } | null {
  const shown = (list: unknown) =>
    (Array.isArray(list) ? list : []).filter((entry) => isRecord(entry) && entry['hidden'] !== true);
  const layers = shown(member(document, 'groups')).flatMap((group) => shown(member(group, 'layers')));
  const image = layers.map((layer) => member(layer, 'image-name')).find((name) => typeof name === 'string');
  return typeof image === 'string' ? { image, isLayered: layers.length > 1 } : null;
}

async function looseIcons(set: string): Promise<string[]> {
  const pictures = (await entries(set)).filter((entry) => /\.(png|jpe?g)$/i.test(entry.name));
  const sized = pictures.map(async ({ name }) => {
    const file = join(set, name);
    const size = await stat(file).then(
      (found) => found.size,
      () => 0,
    );
    return { file, size };
  });
  return (await Promise.all(sized)).sort((a, b) => b.size - a.size).map(({ file }) => file);
}
