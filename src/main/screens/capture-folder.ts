import { lstat, mkdir, open, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { failure } from '../../core/files/failure.ts';

const NAME = /^(Screenshot|Recording)_\d{8}_\d{6}(_\d+)?\.(png|mp4)$/;

/** Where screenshots and videos of devices go: the person's Desktop. */
export class CaptureFolder {
  constructor(readonly path: string) {}

  /** A name for the present second. Its file is there at once, empty: nobody else can be given the same one. */
  async reserve(kind: 'Screenshot' | 'Recording', ending = kind === 'Screenshot' ? 'png' : 'mp4'): Promise<string> {
    const refuse = (error: unknown) => Promise.reject(new Error(failure(this.path, 'written to', error)));
    await mkdir(this.path, { recursive: true }).catch(refuse);
    const name = `${kind}_${timestamp(new Date())}`;
    for (let count = 1; ; count++) {
      const path = join(this.path, `${name}${count > 1 ? `_${count}` : ''}.${ending}`);
      try {
        await (await open(path, 'wx')).close();
        return path;
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return refuse(error);
      }
    }
  }

  async saveScreenshot(png: Uint8Array): Promise<string> {
    const path = await this.reserve('Screenshot');
    try {
      await writeFile(path, png);
      return path;
    } catch (error) {
      await rm(path, { force: true });
      throw new Error(failure(path, 'saved', error));
    }
  }

  /** The path when it names a capture of ours: a page must not get at any other file. */
  async own(path: unknown): Promise<string | null> {
    if (typeof path !== 'string') return null;
    const whole = resolve(path);
    if (dirname(whole) !== resolve(this.path) || !NAME.test(basename(whole))) return null;
    return (await lstat(whole).catch(() => null))?.isFile() ? whole : null;
  }
}

/** "20270101_140211", in local time. */
function timestamp(at: Date): string {
  const parts = (...numbers: number[]) => numbers.map((number) => String(number).padStart(2, '0')).join('');
  const day = parts(at.getFullYear(), at.getMonth() + 1, at.getDate());
  return `${day}_${parts(at.getHours(), at.getMinutes(), at.getSeconds())}`;
}
