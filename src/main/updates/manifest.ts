/** What the update server says of the newest build. */

const VERSION = /^v?(\d+)\.(\d+)\.(\d+)$/;

export type UpdateManifest = {
  version: string;
  build: string | null;
  url: string;
  sha256: string;
  size: number;
  published: string | null;
};

/** 1: a is newer; null: one of them is no version. */
export function compareVersions(a: string, b: string): 1 | 0 | -1 | null {
  const [one, other] = [VERSION.exec(a.trim()), VERSION.exec(b.trim())];
  if (!one || !other) return null;
  for (const part of [1, 2, 3]) {
    const difference = Number(one[part]) - Number(other[part]);
    if (difference !== 0) return difference > 0 ? 1 : -1;
  }
  return 0;
}

const textOf = (value: unknown): string | null => (typeof value === 'string' && value !== '' ? value : null);

/** @param base its own address, beside which the archive may lie */
export function parseManifest(value: unknown, base: string): UpdateManifest | null {
  if (typeof value !== 'object' || value === null) return null;
  const { version, build, url, sha256, size, published } = value as Record<string, unknown>;
  const address = textOf(url);
  if (typeof version !== 'string' || compareVersions(version, '0.0.0') === null) return null;
  if (typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/i.test(sha256)) return null;
  if (typeof size !== 'number' || !Number.isFinite(size) || size <= 0) return null;
  if (address === null || !URL.canParse(address, base)) return null;
  const { protocol, href } = new URL(address, base);
  if (protocol !== 'https:' && protocol !== 'http:') return null;
  return {
    version: version.trim().replace(/^v/, ''),
    build: textOf(build),
    url: href,
    sha256: sha256.toLowerCase(),
    size,
    published: textOf(published),
  };
}
