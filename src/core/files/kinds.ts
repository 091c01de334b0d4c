import { basename, extname } from 'node:path';
import type { MediaKind } from '../../shared/files.ts';

const MEDIA: Record<MediaKind, Record<string, string>> = {
  image: {
    png: 'image/png',
    apng: 'image/apng',
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    gif: 'image/gif',
    webp: 'image/webp',
    avif: 'image/avif',
    svg: 'image/svg+xml',
    bmp: 'image/bmp',
    ico: 'image/x-icon',
    heic: 'image/heic',
    heif: 'image/heif',
    tif: 'image/tiff',
    tiff: 'image/tiff',
  },
  video: {
    mp4: 'video/mp4',
    m4v: 'video/mp4',
    mov: 'video/quicktime',
    webm: 'video/webm',
    mkv: 'video/x-matroska',
    ogv: 'video/ogg',
  },
  audio: {
    mp3: 'audio/mpeg',
    wav: 'audio/wav',
    ogg: 'audio/ogg',
    oga: 'audio/ogg',
    opus: 'audio/ogg',
    m4a: 'audio/mp4',
    aac: 'audio/aac',
    flac: 'audio/flac',
  },
};

/** The languages that the code editor colours, each with its file endings. */
const LANGUAGES: Record<string, string> = {
  bat: 'bat cmd',
  c: 'c h',
  clojure: 'clj cljs cljc edn',
  cpp: 'cpp cc cxx hpp hh hxx',
  csharp: 'cs csx',
  css: 'css',
  dart: 'dart',
  elixir: 'ex exs',
  fsharp: 'fs fsi fsx',
  go: 'go',
  graphql: 'graphql gql',
  handlebars: 'handlebars hbs',
  hcl: 'tf tfvars hcl',
  html: 'html htm xhtml vue svelte',
  ini: 'ini properties toml cfg conf gitconfig gitattributes editorconfig gitmodules',
  // The editor knows no Groovy; build scripts read well as its nearest relative.
  java: 'java gradle groovy',
  javascript: 'js jsx mjs cjs es6',
  json: 'json jsonc json5 har webmanifest babelrc eslintrc prettierrc lock arb xcstrings resolved',
  julia: 'jl',
  kotlin: 'kt kts',
  less: 'less',
  lua: 'lua',
  markdown: 'md markdown mdown mkd',
  mdx: 'mdx',
  'objective-c': 'm mm',
  pascal: 'pas pp',
  perl: 'pl pm',
  php: 'php phtml',
  powershell: 'ps1 psm1 psd1',
  proto: 'proto',
  pug: 'pug jade',
  python: 'py pyw pyi gyp gypi',
  r: 'r rmd',
  restructuredtext: 'rst',
  ruby: 'rb gemspec podspec rake ru',
  rust: 'rs',
  scala: 'scala sc sbt',
  scss: 'scss',
  shell: 'sh bash zsh command env',
  sql: 'sql',
  swift: 'swift',
  twig: 'twig',
  typescript: 'ts tsx mts cts',
  vb: 'vb',
  wgsl: 'wgsl',
  xml: 'xml xsd xsl xslt dtd svg plist storyboard xib entitlements xcscheme csproj props targets xaml iml',
  yaml: 'yaml yml',
};

const FILE_NAMES: Record<string, string> = {
  brewfile: 'ruby',
  dangerfile: 'ruby',
  dockerfile: 'dockerfile',
  fastfile: 'ruby',
  gemfile: 'ruby',
  gradlew: 'shell',
  jenkinsfile: 'java',
  podfile: 'ruby',
  rakefile: 'ruby',
  'cargo.lock': 'ini',
  'gemfile.lock': 'plaintext',
  'podfile.lock': 'yaml',
  'pubspec.lock': 'yaml',
  'yarn.lock': 'plaintext',
};

const mediaByEnding = new Map(
  Object.entries(MEDIA).flatMap(([kind, endings]) =>
    Object.entries(endings).map(([ending, mime]) => [ending, { kind: kind as MediaKind, mime }] as const),
  ),
);
const languageByEnding = new Map(
  Object.entries(LANGUAGES).flatMap(([id, endings]) => endings.split(' ').map((ending) => [ending, id] as const)),
);

/** What stands after the last dot, also of a name that only begins with one. */
function ending(path: string): string {
  const name = basename(path).toLowerCase();
  return extname(name).slice(1) || (name.startsWith('.') ? name.slice(1) : '');
}

/** From the path alone: also asked about files that are gone and about old revisions. */
export function mediaFor(path: string): { kind: MediaKind; mime: string } | null {
  return (typeof path === 'string' && mediaByEnding.get(ending(path))) || null;
}

export function languageFor(path: string): string {
  if (typeof path !== 'string') return 'plaintext';
  return FILE_NAMES[basename(path).toLowerCase()] ?? languageByEnding.get(ending(path)) ?? 'plaintext';
}

/** Of the hooks of git, and of many other scripts, neither the ending nor the first line tells. */
export const isScript = (path: string, bytes: Buffer): boolean =>
  languageFor(path) === 'shell' || !basename(path).includes('.') || bytes.subarray(0, 2).toString('latin1') === '#!';
