/** Launcher icons of Android apps: adaptive ones with a drawn foreground first. */
import { dirname, join } from 'node:path';
import type { IconCandidate } from './candidates.ts';
import { androidAttribute, resourceName, tags } from './markup.ts';
import { entries, isFile, type ProjectFiles } from './project-files.ts';
import { vectorDrawableToSvg } from './vector-drawable.ts';

const DENSITIES = ['xxxhdpi', 'xxhdpi', 'xhdpi', 'hdpi', 'mdpi'];
const MOST_MODULES = 10;
/** Lines of the drawing that every new project begins with. */
const STOCK_MARKS = ['M65.3,45.828', 'M31,63.928'];
const APPLICATION = /com\.android\.application|android\.application|androidApplication/;

export async function* androidCandidates(files: ProjectFiles, base: string): AsyncGenerator<IconCandidate> {
  for (const module of await androidModules(files, base)) {
    for (const sources of ['main', 'androidMain']) {
      const found = await androidIcon(files, join(module, 'src', sources));
      if (found === 'stock') break;
      yield* found;
    }
  }
}

async function androidModules(files: ProjectFiles, base: string): Promise<string[]> {
  const known = new Set<string>();
  const modules: string[] = [];
  for (const root of [base, join(base, 'android')]) {
    const settings = await firstText(files, root, ['settings.gradle.kts', 'settings.gradle']);
    const [apps, others]: [string[], string[]] = [[], []];
    for (const name of [...gradleModules(settings ?? ''), 'app']) {
      const module = join(root, name);
      if (known.has(module)) continue;
      known.add(module);
      const script = await firstText(files, module, ['build.gradle.kts', 'build.gradle']);
      if (script !== null) (APPLICATION.test(script) ? apps : others).push(module);
    }
    modules.push(...apps, ...others);
  }
  return [...modules, base].slice(0, MOST_MODULES);
}

async function firstText(files: ProjectFiles, folder: string, names: string[]): Promise<string | null> {
  for (const name of names) {
    const text = await files.text(join(folder, name));
    if (text !== null) return text;
  }
  return null;
}

/** The folders of the modules that a settings script includes. */
export function gradleModules(settings: string): string[] {
  const folders = new Set<string>();
  for (const line of settings.split('\n')) {
    for (let at = line.indexOf('include'); at !== -1; at = line.indexOf('include', at + 1)) {
      const end = line.indexOf(')', at);
      const named = line.slice(at, end === -1 ? undefined : end);
      for (const [, , name] of named.matchAll(/(["']):?([\w.:-]+)\1/g)) folders.add(name!.replaceAll(':', '/'));
      // What was just read is not read again: a line may say "include" ten thousand times.
      at = end === -1 ? line.length : end;
    }
  }
  return [...folders];
}

async function androidIcon(files: ProjectFiles, folder: string): Promise<IconCandidate[] | 'stock'> {
  const resources = join(folder, 'res');
  const manifest = await files.text(join(folder, 'AndroidManifest.xml'));
  if (manifest === null && !(await isFile(join(resources, 'mipmap-anydpi-v26', 'ic_launcher.xml')))) return [];
  const icon = manifestIcon(manifest ?? '') ?? 'ic_launcher';
  const folders = (await entries(resources)).filter((entry) => entry.isFolder).map((entry) => entry.name);
  const candidates: IconCandidate[] = [];

  for (const name of folders.filter((name) => /^(mipmap|drawable).*-anydpi/.test(name))) {
    const foreground = adaptiveForeground((await files.text(join(resources, name, `${icon}.xml`))) ?? '');
    const drawn = foreground && (await resource(files, resources, folders, foreground));
    if (drawn === 'stock') return 'stock';
    if (drawn) candidates.push(drawn);
  }
  const foreground = await resource(files, resources, folders, `${icon}_foreground`);
  if (foreground === 'stock') return candidates.length > 0 ? candidates : 'stock';
  if (foreground) candidates.push(foreground);
  const raster = await rasterResource(resources, folders, icon);
  if (raster) candidates.push({ file: raster });
  candidates.push({ file: join(dirname(resources), `${icon}-playstore.png`) });
  return candidates;
}

function manifestIcon(manifest: string): string | null {
  const [application] = tags(manifest, ['application']);
  if (!application) return null;
  const named = (attribute: string) => resourceName(androidAttribute(application.attributes, attribute));
  return named('icon') ?? named('roundIcon');
}

function adaptiveForeground(xml: string): string | null {
  const [foreground] = tags(xml, ['foreground']);
  if (!foreground) return null;
  const inside = foreground.empty ? '' : xml.slice(foreground.end).split('</foreground', 1)[0]!;
  return resourceName(androidAttribute(foreground.attributes + inside, 'drawable'));
}

/** A foreground: a picture, or a drawing as SVG. */
async function resource(files: ProjectFiles, resources: string, folders: string[], name: string) {
  const raster = await rasterResource(resources, folders, name);
  if (raster) return { file: raster, glyph: true };
  for (const folder of folders.filter((folder) => /^(drawable|mipmap)(-|$)/.test(folder))) {
    const file = join(resources, folder, `${name}.xml`);
    if (!(await isFile(file))) continue;
    const xml = (await files.text(file)) ?? '';
    if (STOCK_MARKS.some((mark) => xml.includes(mark))) return 'stock';
    const svg = vectorDrawableToSvg(xml);
    return svg === null ? null : { svg };
  }
  return null;
}

/** The densest picture of this name. */
async function rasterResource(resources: string, folders: string[], name: string): Promise<string | null> {
  const ofDensity = (density: string) =>
    folders.filter((folder) => /^(mipmap|drawable)-/.test(folder) && folder.split('-').includes(density));
  const plain = folders.filter((folder) => folder === 'drawable' || folder === 'drawable-nodpi');
  for (const folder of [...DENSITIES.flatMap(ofDensity), ...plain]) {
    for (const extension of ['png', 'webp']) {
      const file = join(resources, folder, `${name}.${extension}`);
      if (await isFile(file)) return file;
    }
  }
  return null;
}
