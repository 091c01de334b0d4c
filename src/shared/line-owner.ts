/**
 * Tools that run a script in many packages at once put before each line whose it is: "packages/ui build: …" with the
 * package's folder, "[ui] …" and "ui:build: …" with its name.
 */
const OWNER = /^(?:([^\s:]+) [\w:.-]+: |\[([^\]\s]+)\]:? |((?:@[\w.-]+\/)?[\w.-]+):[a-z][\w:.-]*: )/i;

/** Whose line this is, and where its own text begins; null when nothing says so. */
export function lineOwner(line: string): { name: string; length: number } | null {
  const [whole, folder, bracketed, named] = OWNER.exec(line) ?? [];
  const name = folder ?? bracketed ?? named;
  return whole === undefined || name === undefined ? null : { name, length: whole.length };
}
