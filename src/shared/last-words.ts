/** Why a program went, in one line of what it wrote to its error output; empty where it wrote nothing. */
export function reasonIn(errors: string): string {
  const lines = errors.trim().split('\n');
  if (!/^Node\.js v\d/.test(lines.at(-1)!)) return lines.at(-1)!.trim();
  // Node.js says what went wrong, then where, and last of all its version.
  lines.pop();
  return (
    lines.findLast((line) => /^(Uncaught )?\w*Error\b/.test(line)) ??
    lines.findLast((line) => line.trim()) ??
    ''
  ).trim();
}
