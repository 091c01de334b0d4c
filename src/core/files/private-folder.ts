import { mkdirSync, openSync, rmSync, writeFileSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, rm, stat } from 'node:fs/promises';
import { randomUUID } from 'node:crypto';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Whatever is older (ms) was left by a program that has been killed. */
const LEFT_BEHIND = 30 * 24 * 60 * 60 * 1_000;
const ROOM = Buffer.alloc(2 ** 16);

let place = tmpdir();

/**
 * Says where all that lies which other programs read from us or write for us. Into the system's temporary folder agents
 * write from their sandbox: what is run or believed from there is done with more rights than they have.
 */
export function keepPrivatelyIn(folder: string): void {
  place = folder;
  void removeLeft().catch(() => {});
}

async function removeLeft(): Promise<void> {
  for (const name of await readdir(place)) {
    const path = join(place, name);
    if (Date.now() - (await stat(path)).mtimeMs > LEFT_BEHIND) await rm(path, { recursive: true, force: true });
  }
}

/** A new folder that nobody else writes to. Whoever asks for it removes it. */
export async function privateFolder(): Promise<string> {
  await mkdir(place, { recursive: true, mode: 0o700 });
  return mkdtemp(join(place, 'tarvik-'));
}

/** The same for one job. */
export async function inPrivateFolder<T>(job: (folder: string) => Promise<T>): Promise<T> {
  const folder = await privateFolder();
  try {
    return await job(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/**
 * An open file, to be read from its start. The system removes it with the last process that has it open.
 * @param spare a folder for it when there is no room in ours
 */
export function fileWithoutName(content: string | Uint8Array, spare?: string): number {
  try {
    mkdirSync(place, { recursive: true, mode: 0o700 });
    return fileIn(place, content);
  } catch (error) {
    if (spare === undefined) throw error;
    try {
      return fileIn(spare, content);
    } catch {
      throw error;
    }
  }
}

function fileIn(folder: string, content: string | Uint8Array): number {
  // Whoever watches the folder leaves out what is named as a lock.
  const path = join(folder, `${randomUUID()}.lock`);
  try {
    // A program that cannot print there what it has done ends as if it had failed: only where that fits is it begun.
    writeFileSync(path, ROOM, { flag: 'wx', mode: 0o600 });
    writeFileSync(path, content);
    return openSync(path, 'r+');
  } finally {
    rmSync(path, { force: true });
  }
}
