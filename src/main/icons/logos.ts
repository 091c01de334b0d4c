/** Where no platform says what a project looks like: a logo known by its name, or shown in the README. */
import { basename, extname, join } from 'node:path';
import type { IconCandidate } from './candidates.ts';
import { pageAttribute, tags } from './markup.ts';
import { bareName, entries, filesIn, type ProjectFiles, within } from './project-files.ts';

const USUAL_PLACES = [
  'public/logo.svg public/logo512.png public/logo192.png public/icon.png public/apple-touch-icon.png',
  'public/favicon.svg public/favicon.png static/logo.png static/favicon.png src/assets/logo.svg',
  'src/assets/logo.png assets/icon.png assets/logo.png assets/logo.svg public/logo.png public/icon.svg',
  'resources/icon.png build/icon.png icons/icon.png assets/icon-only.png logo.svg logo.png icon.png',
  'icon.svg .github/logo.png .github/logo.svg docs/logo.png docs/logo.svg images/logo.png',
  'media/logo.png',
].flatMap((names) => names.split(' '));

const LOGO_FOLDERS = new Set(
  'logo logos brand branding icon icons art artwork design assets resources media images'.split(' '),
);

export async function* genericCandidates(
  files: ProjectFiles,
  base: string,
  projectName = '',
): AsyncGenerator<IconCandidate> {
  for await (const file of filesIn(base, USUAL_PLACES)) yield { file };
  for (const file of await namedLogos(base, projectName)) yield { file };
  const shown = readmeLogo((await files.text(join(base, 'README.md'))) ?? '');
  const file = within(base, base, shown);
  if (file) yield { file };
}

async function namedLogos(base: string, projectName: string): Promise<string[]> {
  const names = ['appicon', 'applogo', 'logo', bareName(projectName) || 'logo', 'icon', 'logomark'];
  const found: { file: string; rank: number }[] = [];
  const look = async (folder: string, behind: number) => {
    const inside = await entries(folder);
    for (const { name, isFolder } of inside) {
      const rank = names.indexOf(bareName(basename(name, extname(name))));
      if (isFolder || rank === -1 || !/\.(svg|png|webp|jpe?g)$/.test(name.toLowerCase())) continue;
      found.push({ file: join(folder, name), rank: rank + behind });
    }
    return inside;
  };
  for (const { name, isFolder } of await look(base, 0)) {
    if (isFolder && LOGO_FOLDERS.has(name.toLowerCase())) await look(join(base, name), 10);
  }
  return found.sort((a, b) => a.rank - b.rank).map(({ file }) => file);
}

export function readmeLogo(text: string): string | undefined {
  const tagged = [...tags(text, ['img'])].map(({ attributes }) => pageAttribute(attributes, 'src') ?? '');
  // Bounded: a README may hold any number of brackets that never close.
  const written = text.matchAll(/!\[[^\]\n]{0,200}\]\([ \t]{0,9}<?([^)\s>]{1,500})/g);
  return [...tagged, ...[...written].map((image) => image[1]!)].find((source) => {
    const name = source.split(/[?#]/, 1)[0]!.split('/').at(-1)!;
    return /logo|icon/i.test(name) && /\.(png|svg|webp)$/i.test(name);
  });
}
