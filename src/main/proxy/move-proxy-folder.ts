import { existsSync } from 'node:fs';
import { readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { rootPrint } from './root-certificate.ts';

/** Takes over what an earlier version kept. Its root is given up; answers the account of that root's key. */
export async function moveProxyFolder(profile: string): Promise<string | null> {
  const [old, now] = ['glimmet', 'proxy'].map((name) => join(profile, name)) as [string, string];
  if (!existsSync(old) || existsSync(now)) return null;
  try {
    await rename(old, now);
    const file = join(now, 'tarvik-glimmet.crt');
    const cert = await readFile(file, 'utf8');
    await rm(file);
    return `glimmet-root-${rootPrint(cert)}`;
  } catch {
    return null;
  }
}
