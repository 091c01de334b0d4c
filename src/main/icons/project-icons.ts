/**
 * Finds the picture that a project's users know it by: an app's own icon before a site's, a logo last. Only reads below the
 * project's folder, and no more files than it needs.
 */
import { createHash } from 'node:crypto';
import { basename, extname, join } from 'node:path';
import type { ProjectIcon } from '../../shared/worktrees.ts';
import { androidCandidates } from './android-icons.ts';
import { appleCandidates } from './apple-icons.ts';
import type { IconCandidate, IconFinder } from './candidates.ts';
import type { InspectedIcon } from './inspect-icon.ts';
import { genericCandidates } from './logos.ts';
import {
  expoCandidates,
  extensionCandidates,
  flutterCandidates,
  packageCandidates,
  tauriCandidates,
} from './named-icons.ts';
import { entries, isNoApp, ProjectFiles } from './project-files.ts';
import { withInk } from './svg-ink.ts';
import { isHeavyDrawing } from './svg-weight.ts';
import { nextCandidates, webCandidates } from './web-icons.ts';

const MOST_PICTURE_BYTES = 3 * 1024 * 1024;
const MOST_SVG_BYTES = 256 * 1024;
const KEPT_MS = 10 * 60_000;

const RASTER = new Set(['.png', '.webp', '.jpg', '.jpeg', '.ico', '.icns']);
/** Pictures that new projects begin with, by their digest. */
const STOCK = new Set(['2b8ad2d33455a8f736fc3a8ebf8f0bdea8848ad4c0db48a2833bd0f9cd775932']);

const APP_MARKERS = new Set([
  'settings.gradle.kts',
  'settings.gradle',
  'build.gradle.kts',
  'build.gradle',
  'pubspec.yaml',
  'package.json',
  'app.json',
  'manifest.json',
  'index.html',
  'src-tauri',
  'public',
]);
const MOST_CHILDREN = 24;
const MOST_GRANDCHILDREN = 12;
const MOST_APPS = 12;

const BEFORE_APPLE: IconFinder[] = [androidCandidates, flutterCandidates, expoCandidates];
const AFTER_APPLE: IconFinder[] = [tauriCandidates, extensionCandidates, packageCandidates];
const OF_SITES: IconFinder[] = [nextCandidates, webCandidates];

export class ProjectIcons {
  #looks = new Map<string, { at: number; icon: Promise<ProjectIcon | null> }>();

  constructor(
    private inspect: (picture: Buffer) => Promise<InspectedIcon | null>,
    private stock: ReadonlySet<string> = STOCK,
  ) {}

  /** A look counts for ten minutes, also one that found nothing. */
  iconFor(root: string): Promise<ProjectIcon | null> {
    const known = this.#looks.get(root);
    if (known && performance.now() - known.at < KEPT_MS) return known.icon;
    const icon = this.look(root).catch(() => null);
    this.#looks.set(root, { at: performance.now(), icon });
    return icon;
  }

  async look(root: string): Promise<ProjectIcon | null> {
    const files = new ProjectFiles(root);
    const tried = new Set<string>();
    for await (const candidate of candidates(files)) {
      if ('file' in candidate) {
        if (tried.has(candidate.file)) continue;
        tried.add(candidate.file);
      }
      const icon = await ('svg' in candidate ? this.#svgIcon(candidate.svg) : this.readIcon(files, candidate));
      if (icon) return icon;
    }
    return null;
  }

  async readIcon(files: ProjectFiles, { file, glyph }: { file: string; glyph?: boolean }): Promise<ProjectIcon | null> {
    const kind = extname(file).toLowerCase();
    if (kind !== '.svg' && !RASTER.has(kind)) return null;
    const bytes = await files.bytes(file, kind === '.svg' ? MOST_SVG_BYTES : MOST_PICTURE_BYTES);
    if (bytes === null || this.stock.has(createHash('sha256').update(bytes).digest('hex'))) return null;
    if (kind === '.svg') return this.#svgIcon(bytes.toString('utf8'));
    const inspected = await this.inspect(bytes).catch(() => null);
    if (inspected === null) return null;
    return {
      url: pictureUrl(inspected),
      shape: glyph || !inspected.background ? 'glyph' : 'tile',
      ink: inspected.ink,
    };
  }

  async #svgIcon(svg: string): Promise<ProjectIcon | null> {
    const drawn = withInk(svg);
    // A file that was cut off, or that stands for one kept elsewhere, draws nothing.
    const inspected = await this.inspect(Buffer.from(drawn)).catch(() => null);
    if (inspected === null) return null;
    if (isHeavyDrawing(drawn)) return { url: pictureUrl(inspected), shape: 'glyph', ink: inspected.ink };
    const url = `data:image/svg+xml;base64,${Buffer.from(drawn).toString('base64')}`;
    // What takes the panel's own colours is seen on it.
    return { url, shape: 'glyph', ink: drawn === svg ? inspected.ink : undefined };
  }
}

const pictureUrl = ({ png }: InspectedIcon) => `data:image/png;base64,${png.toString('base64')}`;

/** The folder's own icons, then those of the apps in it. */
async function* candidates(files: ProjectFiles): AsyncGenerator<IconCandidate> {
  const { root } = files;
  for (const find of [...BEFORE_APPLE, appleCandidates, ...AFTER_APPLE, ...OF_SITES]) yield* find(files, root);
  yield* genericCandidates(files, root, basename(root));
  const apps = await subProjects(root);
  // Apple's need no second look: the first one went through all folders.
  for (const app of apps) for (const find of [...BEFORE_APPLE, ...AFTER_APPLE]) yield* find(files, app);
  for (const app of apps) for (const find of OF_SITES) yield* find(files, app);
  for (const app of apps) yield* genericCandidates(files, app);
}

/** Folders with a project of their own, those right below first. */
async function subProjects(root: string): Promise<string[]> {
  const below = async (folder: string, most: number) => {
    const folders = (await entries(folder)).filter((entry) => entry.isFolder && !isNoApp(entry.name));
    return folders.slice(0, most).map((entry) => join(folder, entry.name));
  };
  const isApp = async (folder: string) => (await entries(folder)).some((entry) => APP_MARKERS.has(entry.name));
  const [near, far]: [string[], string[]] = [[], []];
  for (const child of await below(root, MOST_CHILDREN)) {
    if (await isApp(child)) near.push(child);
    for (const grandchild of await below(child, MOST_GRANDCHILDREN)) {
      if (far.length < MOST_APPS && (await isApp(grandchild))) far.push(grandchild);
    }
  }
  return [...near, ...far].slice(0, MOST_APPS);
}
