import type { Repository } from './repository.ts';

/**
 * The settings of the repository itself by which somebody else could pass for its server, and read what git sends. They
 * came with the folder, perhaps; the person's own are theirs to decide.
 */
export async function unverifiedBy(repository: Repository): Promise<string[]> {
  const asked = String.raw`^http\.(.*\.)?(sslverify|sslcainfo|sslcapath)$`;
  const parts = await repository.readList(['config', '--null', '--show-scope', '--get-regexp', asked], { none: /^$/ });
  const settings: string[] = [];
  for (let at = 0; at + 1 < parts.length; at += 2) {
    const [scope, entry] = [parts[at]!, parts[at + 1]!];
    // Without any value it means "true".
    const [key, value = 'true'] = entry.split('\n') as [string, string?];
    const isHarmless = /\.sslverify$/.test(key) && /^(true|yes|on|0*[1-9]\d*)$/i.test(value);
    if (/^(local|worktree)$/.test(scope) && !isHarmless) settings.push(`${key}=${value}`);
  }
  return settings;
}
