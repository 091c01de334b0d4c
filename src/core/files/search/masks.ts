/**
 * What a file mask tells ripgrep: globs with commas between them, of which a leading "!" excludes.
 *
 * A mask must only ever narrow a search. `--glob` would also bring back what git ignores, so it serves the
 * exclusions alone. Masks for names become a file type; masks with folders become rules of an ignore file, which
 * ripgrep reads from its input.
 */
export function masksFor(fileMask: string): { args: string[]; rules?: string } {
  const masks = (fileMask.match(/(?:\{[^}]*\}|[^,])+/g) ?? []).map((mask) => mask.trim()).filter(Boolean);
  const excluded = masks.filter((mask) => mask.startsWith('!'));
  const included = masks.filter((mask) => !mask.startsWith('!'));
  const args = excluded.map((mask) => `--glob=${mask}`);
  if (!included.some((mask) => mask.includes('/') || isWhole(mask))) {
    if (included.length > 0) args.push(...included.map((mask) => `--type-add=mask:${mask}`), '--type=mask');
    return { args };
  }
  return {
    args: [...args, '--ignore-file=/dev/stdin'],
    rules: ['*', '!*/', ...included.flatMap(rulesOf), ''].join('\n'),
  };
}

/** Without anything that stands for other letters: a file's name, or that of a folder with all in it. */
const isWhole = (mask: string): boolean => !/[*?[{]/.test(mask);

function rulesOf(mask: string): string[] {
  const path = mask.replace(/^\.\//, '/').replace(/\/$/, '');
  if (!isWhole(mask)) return [`!${mask.endsWith('/') ? `${path}/**` : path}`];
  return [`!${path}`, `!${path.includes('/') ? '' : '**/'}${path}/**`];
}
