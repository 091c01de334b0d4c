import { createHash } from 'node:crypto';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** The system takes no longer address for a socket. */
const LONGEST = 100;

export function mcpSocketPath(profile: string): string {
  const path = join(profile, 'mcp.sock');
  if (Buffer.byteLength(path) <= LONGEST) return path;
  return join(tmpdir(), `tarvik-${createHash('sha256').update(profile).digest('hex').slice(0, 12)}.sock`);
}
