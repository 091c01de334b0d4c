/** The picture of a file's language, for lists that have room for colour. */

const BY_NAME: Record<string, string> = {
  Dockerfile: 'docker',
  '.gitignore': 'gitignore',
  '.dockerignore': 'docker',
  gradlew: 'shell',
  '.env': 'config',
};

const EXTENSIONS: Record<string, string> = {
  kotlin: 'kt kts',
  java: 'java',
  javaScript: 'js jsx mjs cjs',
  typeScript: 'ts tsx mts cts',
  swiftLang: 'swift',
  c: 'c',
  h: 'h',
  cpp: 'cc cpp cxx hpp',
  Csharp: 'cs',
  groovy: 'groovy',
  gradle: 'gradle',
  shell: 'sh bash zsh',
  sql: 'sql',
  graphql: 'graphql gql',
  json: 'json jsonc',
  xml: 'xml plist',
  html: 'html htm',
  css: 'css scss less',
  yaml: 'yml yaml',
  toml: 'toml',
  markdown: 'md markdown',
  csv: 'csv',
  properties: 'properties',
  image: 'png jpg jpeg gif webp svg ico',
  archive: 'zip jar aar tar gz',
  text: 'txt log',
  config: 'ini cfg conf env',
};
const BY_EXTENSION = new Map(
  Object.entries(EXTENSIONS).flatMap(([icon, endings]) => endings.split(' ').map((ending) => [ending, icon] as const)),
);

const PICTURES = import.meta.glob<string>('./pictures/**/*.svg', { eager: true, query: '?url', import: 'default' });

export function iconName(fileName: string): string | null {
  if (Object.hasOwn(BY_NAME, fileName)) return BY_NAME[fileName]!;
  if (fileName.startsWith('Dockerfile')) return 'docker';
  if (fileName.endsWith('.gradle.kts')) return 'gradle';
  const dot = fileName.lastIndexOf('.');
  return dot < 1 ? null : (BY_EXTENSION.get(fileName.slice(dot + 1).toLowerCase()) ?? null);
}

/** Its address. On light ground a picture that was not drawn for it is the same as on dark. */
export function languageIcon(fileName: string, theme: 'light' | 'dark'): string | null {
  const icon = iconName(fileName);
  if (icon === null) return null;
  const light = theme === 'light' ? PICTURES[`./pictures/light/${icon}.svg`] : undefined;
  return light ?? PICTURES[`./pictures/${icon}.svg`] ?? null;
}
