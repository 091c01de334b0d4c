/** Icons of sites: what their manifests and pages name. */
import { join } from 'node:path';
import type { IconCandidate } from './candidates.ts';
import { pageAttribute, tags } from './markup.ts';
import { entries, member, type ProjectFiles, within } from './project-files.ts';

const ROUTED_ICONS = 'icon.svg apple-icon.png icon.png apple-icon.jpg icon.jpg icon.ico favicon.ico'.split(' ');
/** Where the files of a site's root may lie, the last being the folder itself. */
const SERVED = ['public', 'static', 'web', 'app', 'src', ''];

/** Frameworks that serve an icon by its name beside the layout of all pages. */
export async function* nextCandidates(_files: ProjectFiles, base: string): AsyncGenerator<IconCandidate> {
  for (const folder of [join(base, 'app'), join(base, 'src/app')]) {
    const names = new Set((await entries(folder)).map((entry) => entry.name));
    if (!['tsx', 'jsx', 'ts', 'js'].some((extension) => names.has(`layout.${extension}`))) continue;
    for (const name of ROUTED_ICONS) if (names.has(name)) yield { file: join(folder, name) };
  }
}

export async function* webCandidates(files: ProjectFiles, base: string): AsyncGenerator<IconCandidate> {
  for (const folder of SERVED) {
    for (const name of ['manifest.json', 'site.webmanifest', 'manifest.webmanifest']) {
      const icons = manifestIcons(await files.json(join(base, folder, name)));
      yield* icons.flatMap((icon) => servedFiles(base, folder, icon));
    }
  }
  for (const folder of SERVED) {
    const icons = linkedIcons((await files.text(join(base, folder, 'index.html'))) ?? '');
    yield* icons.flatMap((icon) => servedFiles(base, folder, icon));
  }
}

/** "/icon.png" stands in the site's root, wherever that is; any other name beside what names it. */
function servedFiles(base: string, folder: string, named: string): IconCandidate[] {
  const places = named.startsWith('/') ? SERVED : [folder];
  const relative = named.replace(/^\/+/, '');
  return places.flatMap((place) => {
    const file = within(base, join(base, place), relative);
    return file ? [{ file }] : [];
  });
}

function manifestIcons(manifest: unknown): string[] {
  const icons = member(manifest, 'icons');
  const size = (icon: unknown) => {
    const sizes = String(member(icon, 'sizes') ?? '').split(/\s+/);
    return sizes.includes('any') ? 10_000 : Math.max(...sizes.map((size) => parseInt(size) || 0));
  };
  return (Array.isArray(icons) ? icons : [])
    .filter((icon) => typeof member(icon, 'src') === 'string')
    .sort((a, b) => size(b) - size(a))
    .map((icon) => member(icon, 'src') as string);
}

function linkedIcons(page: string): string[] {
  const links: { href: string; rank: number }[] = [];
  for (const { attributes } of tags(page, ['link'])) {
    const [rel, href] = [pageAttribute(attributes, 'rel')?.toLowerCase() ?? '', pageAttribute(attributes, 'href')];
    if (!href || !/(^|\s)(icon|apple-touch-icon|mask-icon)(\s|$)/.test(rel)) continue;
    links.push({ href, rank: rel.includes('apple-touch-icon') ? 0 : href.endsWith('.svg') ? 1 : 2 });
  }
  return links.sort((a, b) => a.rank - b.rank).map(({ href }) => href);
}
