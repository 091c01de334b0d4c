/** A test run's own ground: nothing this machine's people have set decides how it ends, and nothing of it stays. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export default function prepare(): () => void {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-tests-'));
  // The browsers' and the tools' temporary files land there too.
  process.env['TMPDIR'] = folder;
  // These lead out of a test's own home: to the person's trash, for one.
  for (const kind of ['DATA', 'CONFIG', 'STATE', 'CACHE']) delete process.env[`XDG_${kind}_HOME`];
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
}
