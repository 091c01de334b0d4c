/** What git takes as the name of a branch. Space is told apart from the rest: it is what people type. */

const HAS_SPACE = /\s/;
const FORBIDDEN = /[~^:?*[\\\u0000-\u001f\u007f]/;
const REFUSED = [FORBIDDEN, /\.\./, /@\{/, /\/\//, /\/\./, /^[-/.]/, /[/.]$/, /\.lock(\/|$)/, /^@$/];

/** Why git would refuse the name, in one sentence; null when it takes it. */
export function branchProblem(name: string): string | null {
  if (HAS_SPACE.test(name)) return 'A branch name has no spaces. Use dashes.';
  // git reserves the name of the checkout's own commit.
  if (name === 'HEAD' || REFUSED.some((rule) => rule.test(name))) return `"${name}" is not a branch name git accepts.`;
  return null;
}

/** The branch that keeps git from making another: it can have "a" or "a/b", not both. */
export function branchInTheWay(name: string, branches: readonly string[]): string | null {
  return branches.find((branch) => name.startsWith(`${branch}/`) || branch.startsWith(`${name}/`)) ?? null;
}

/** The nearest name that git would take; null when nothing usable is left. */
export function branchSuggestion(name: string): string | null {
  const joined = name
    .trim()
    .replace(/\s+/g, '-')
    .replace(/-*\/-*/g, '/')
    .replace(new RegExp(`${FORBIDDEN.source}|@\\{`, 'g'), '')
    .replace(/\.{2,}/g, '.');
  const parts = joined.split('/').map((part) =>
    part
      .replace(/^\.+/, '')
      .replace(/(\.lock)+$/, '')
      .replace(/\.+$/, ''),
  );
  const repaired = parts
    .filter(Boolean)
    .join('/')
    .replace(/-{2,}/g, '-')
    .replace(/^-+|-+$/g, '');
  return repaired === '' || branchProblem(repaired) !== null ? null : repaired;
}
