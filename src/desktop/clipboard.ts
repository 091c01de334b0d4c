import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { CLIPBOARD_REFUSED } from '../shared/wire.ts';
import { loadSharp } from './load-sharp.ts';

/** Formats are named as the system names them: "text/plain", "image/png", "text/uri-list" on Linux. */
export interface Clipboard {
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
  /** The picture as PNG; null when there is none. */
  readImage(): Promise<Uint8Array | null>;
  writeImage(png: Uint8Array): Promise<void>;
  formats(): Promise<string[]>;
  /** The raw content in one of the formats; null when it is not there. */
  read(format: string): Promise<Uint8Array | null>;
  /** Ends the program that serves what we copied. */
  close?(): void;
}

const LIMIT = { encoding: 'buffer' as const, maxBuffer: 2 ** 30, timeout: 5000 };

/** The clipboard of the X window system, which another program serves for us. */
export class XClipboard implements Clipboard {
  /** Whoever copied last hands the content out for as long as it lives. */
  #server: ChildProcess | null = null;

  async readText(): Promise<string> {
    const formats = await this.formats();
    const format = ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain'].find((name) => formats.includes(name));
    return format ? ((await this.#output(format)) ?? '').toString() : '';
  }

  writeText(text: string): Promise<void> {
    return this.#write('UTF8_STRING', Buffer.from(text));
  }

  async readImage(): Promise<Uint8Array | null> {
    const formats = await this.formats();
    const format = ['image/png', 'image/jpeg', 'image/webp', 'image/tiff', 'image/gif'].find((name) =>
      formats.includes(name),
    );
    const picture = format === undefined ? null : await this.#output(format);
    if (!picture || format === 'image/png') return picture;
    const sharp = await loadSharp();
    return sharp(picture).autoOrient().png().toBuffer();
  }

  writeImage(png: Uint8Array): Promise<void> {
    return this.#write('image/png', png);
  }

  async formats(): Promise<string[]> {
    return ((await this.#output('TARGETS')) ?? '').toString().split('\n').filter(Boolean);
  }

  async read(format: string): Promise<Buffer | null> {
    // Some programs hand out what they have whatever they are asked for: a text would come as a picture.
    return (await this.formats()).includes(format) ? this.#output(format) : null;
  }

  close(): void {
    this.#server?.kill();
  }

  #output(format: string): Promise<Buffer | null> {
    return new Promise((resolve) => {
      execFile('xclip', ['-selection', 'clipboard', '-out', '-target', format], LIMIT, (error, output) =>
        resolve(error ? null : output),
      );
    });
  }

  #write(format: string, content: Uint8Array): Promise<void> {
    return new Promise((resolve, reject) => {
      // "-quiet" keeps it our child: by itself it would go into the background and stay there.
      const server = spawn('xclip', ['-quiet', '-selection', 'clipboard', '-in', '-target', format], {
        stdio: ['pipe', 'ignore', 'pipe'],
      });
      // It speaks once it owns the clipboard: only then does a reader find the new content.
      server.stderr.once('data', () => resolve());
      server.on('error', () => reject(new Error('The clipboard needs the program "xclip".')));
      server.on('exit', () => resolve());
      server.stdin.on('error', () => {});
      server.stdin.end(content);
      this.#server = server;
    });
  }
}

/** The clipboard that the browser shows its page, where this machine has none of its own. */
export class PageClipboard implements Clipboard {
  constructor(private page: () => { ask(duty: string, ...args: unknown[]): Promise<unknown> } | null) {}

  async readText(): Promise<string> {
    return ((await this.read('text/plain')) ?? '').toString();
  }

  async writeText(text: string): Promise<void> {
    await this.#ask('writeClipboard', 'text/plain', Buffer.from(text));
  }

  readImage(): Promise<Uint8Array | null> {
    return this.read('image/png');
  }

  async writeImage(png: Uint8Array): Promise<void> {
    await this.#ask('writeClipboard', 'image/png', png);
  }

  async formats(): Promise<string[]> {
    return ((await this.#ask('clipboardFormats')) as string[] | undefined) ?? [];
  }

  async read(format: string): Promise<Buffer | null> {
    return ((await this.#ask('readClipboard', format)) as Buffer | null | undefined) ?? null;
  }

  async #ask(duty: string, ...args: unknown[]): Promise<unknown> {
    const answer = await this.page()?.ask(duty, ...args);
    if (answer !== CLIPBOARD_REFUSED) return answer;
    throw new Error('The browser keeps the clipboard to itself. Paste with the keyboard, or allow it for this page.');
  }
}

/**
 * Wayland has a clipboard of its own, and X hears of it only while one of X's windows has the keyboard. The page knows what
 * was copied last, but may look only while its window has the keyboard.
 */
export class WaylandClipboard implements Clipboard {
  constructor(
    private page: Clipboard,
    private hasPage: () => boolean,
    private x: Clipboard = new XClipboard(),
  ) {}

  readText(): Promise<string> {
    return this.#use((clipboard) => clipboard.readText());
  }

  writeText(text: string): Promise<void> {
    return this.#use((clipboard) => clipboard.writeText(text));
  }

  readImage(): Promise<Uint8Array | null> {
    return this.#use((clipboard) => clipboard.readImage());
  }

  writeImage(png: Uint8Array): Promise<void> {
    return this.#use((clipboard) => clipboard.writeImage(png));
  }

  formats(): Promise<string[]> {
    return this.#use((clipboard) => clipboard.formats());
  }

  /** No page is told the paths of copied files. X has them, where it has heard of what was copied last. */
  async read(format: string): Promise<Uint8Array | null> {
    const [text, heard] = await Promise.all([this.readText(), this.x.readText()]);
    const isSame = text === heard && (text !== '' || (await this.formats()).length === 0);
    return isSame ? this.x.read(format) : null;
  }

  close(): void {
    this.x.close?.();
  }

  async #use<T>(act: (clipboard: Clipboard) => Promise<T>): Promise<T> {
    if (!this.hasPage()) return act(this.x);
    return act(this.page).catch(() => act(this.x));
  }
}
