/** A test run's own ground: nothing this machine's people have set decides how it ends, and nothing of it stays. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export default function prepare(): () => void {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-tests-'));
  // The browsers' and the tools' temporary files land there too.
  process.env['TMPDIR'] = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
}
