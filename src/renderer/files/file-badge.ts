/** The few letters that stand for a kind of file where there is no room for colour. */

const BY_NAME: Record<string, string> = {
  'package.json': '{}',
  'tsconfig.json': 'TS',
  Dockerfile: 'D',
  Makefile: 'MK',
  '.gitignore': 'GI',
  '.env': 'E',
  LICENSE: '§',
};

const EXTENSIONS: Record<string, string> = {
  TS: 'ts tsx mts cts',
  JS: 'js jsx mjs cjs',
  '{}': 'json jsonc',
  SV: 'svelte',
  V: 'vue',
  '<>': 'html htm xml plist',
  '#': 'css scss less',
  M: 'md markdown m',
  PY: 'py',
  RB: 'rb',
  GO: 'go',
  RS: 'rs',
  J: 'java',
  KT: 'kt kts',
  SW: 'swift',
  C: 'c',
  H: 'h',
  'C+': 'cpp',
  'C#': 'cs',
  PHP: 'php',
  DT: 'dart',
  $: 'sh bash zsh',
  Y: 'yml yaml',
  T: 'toml ini cfg',
  G: 'gradle',
  SQ: 'sql',
  L: 'lock',
};
const BY_EXTENSION = new Map(
  Object.entries(EXTENSIONS).flatMap(([badge, endings]) =>
    endings.split(' ').map((ending) => [ending, badge] as const),
  ),
);

const IMAGES = new Set('png jpg jpeg gif svg webp ico icns bmp'.split(' '));

export function fileBadge(fileName: string): { image: true } | { image?: false; text: string | null } {
  const ending = fileName.includes('.') ? fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase() : '';
  if (IMAGES.has(ending)) return { image: true };
  return { text: (Object.hasOwn(BY_NAME, fileName) && BY_NAME[fileName]) || (BY_EXTENSION.get(ending) ?? null) };
}
