import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { WebSocketServer } from 'ws';
import {
  DIALOGS_PATH,
  type FileBox,
  type FromDialogs,
  type Listing,
  type MessageBox,
  type Question,
  type ToDialogs,
} from '../shared/dialogs.ts';
import { lineOver } from '../shared/line.ts';
import type { Line } from '../shared/wire.ts';
import { Turns } from '../shared/turns.ts';
import type { Server } from './server.ts';
import type { SocketPage } from './sockets.ts';

/** How long no key is pressed before a question comes up that nobody asked for. */
const REST_MS = 1_000;

/**
 * Message boxes and file dialogs. They are drawn over the main window's page, but in a frame of another origin: no
 * script of the page can read or answer them.
 */
export class Dialogs {
  #line: Promise<Line> | null = null;
  /** Of the question that was asked last. */
  #id = 0;
  #opened: (line: Line) => void = () => {};
  /** One dialog at a time; the next waits until the one before is answered. */
  #turns = new Turns();

  constructor(
    private server: Server,
    private page: () => SocketPage | null,
    private dark: () => boolean,
    /** The first page is there: at the start nobody can answer yet. */
    private shown: Promise<unknown>,
    /** Settles when another page is there, or when none comes any more. */
    private nextPage: () => Promise<unknown>,
  ) {
    const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false });
    server.upgrade('dialogs', DIALOGS_PATH, (request, socket, head) => {
      sockets.handleUpgrade(request, socket, head, (opened) => {
        opened.on('error', () => {});
        this.#opened(lineOver(opened));
      });
    });
  }

  /**
   * The number of the button that was pressed.
   * @param gone nobody waits for it any more: it is taken away, and counts as cancelled
   */
  async message(ask: MessageBox, gone?: AbortSignal): Promise<number> {
    const answer = await this.#show({ box: 'message', dark: this.dark(), ask }, gone);
    return typeof answer === 'number' ? answer : ask.cancel;
  }

  /** The paths that were chosen; null when the person thought better of it. */
  async files(ask: FileBox): Promise<string[] | null> {
    const answer = await this.#show({ box: 'file', dark: this.dark(), ask });
    return Array.isArray(answer) ? answer : null;
  }

  /** Has their page loaded before anything is asked. */
  prepare(page: SocketPage): void {
    if (this.#line) return;
    const line = (this.#line = new Promise<Line>((resolve) => (this.#opened = resolve)));
    const forget = () => {
      if (this.#line === line) this.#line = null;
    };
    page.whenGone(forget);
    void line.then((opened) => (opened.closed ??= forget));
    void page.ask('loadDialogs', this.#address);
  }

  get #address(): string {
    return `${this.server.origin('dialogs')}/dialogs.html`;
  }

  #show(question: Question, gone?: AbortSignal): Promise<number | string[] | null> {
    return this.#turns.next(() => this.#ask(question, gone));
  }

  async #ask(question: Question, gone?: AbortSignal): Promise<number | string[] | null> {
    await this.shown;
    for (let page = this.page(); page && !gone?.aborted; page = this.page()) {
      const answer = await this.#askIn(page, question, gone);
      // With its page goes whoever wanted a dialog there. What nobody in it wanted is asked again in the next one: a
      // window that was loaded anew has said neither yes nor no.
      const isOver = question.box !== 'message' || question.ask.unasked !== true;
      if (answer !== null || isOver || gone?.aborted) return answer;
      if (!this.page() || this.page() === page) await this.nextPage();
    }
    return null;
  }

  /** Null: there is no answer. */
  async #askIn(page: SocketPage, question: Question, gone?: AbortSignal): Promise<number | string[] | null> {
    const closed = new Promise<null>((resolve) => page.whenGone(() => resolve(null)));
    // Else an Enter that was meant for a shell would be its answer.
    if (question.box === 'message' && question.ask.unasked) {
      await Promise.race([page.ask('keyboardRests', REST_MS), closed]);
      if (gone?.aborted) return null;
    }
    this.#line ??= new Promise((resolve) => (this.#opened = resolve));
    // The question has a connection of its own: before its frame is on screen nothing in it would get the keyboard.
    await Promise.race([page.ask('showDialogs', this.#address, question.dark), closed]);
    const line = await Promise.race([this.#line, closed]);
    if (!line) {
      this.#line = null;
      return null;
    }
    const id = ++this.#id;
    const answer = await new Promise<number | string[] | null>((resolve) => {
      line.closed = () => {
        this.#line = null;
        resolve(null);
      };
      line.receive = (message) => {
        const said = message as FromDialogs;
        // A click may have been on its way to a question that was taken away.
        if ('answer' in said) said.id === id && resolve(said.answer);
        else void list(said.list).then((listing) => line.post({ listing } satisfies ToDialogs));
      };
      const withdraw = () => {
        if (id === this.#id) line.post({ question: null, id } satisfies ToDialogs);
        resolve(null);
      };
      if (gone?.aborted) return withdraw();
      gone?.addEventListener('abort', withdraw, { once: true });
      line.post({ question, id } satisfies ToDialogs);
    });
    void page.ask('hideDialogs');
    return answer;
  }
}

/** A folder as a file dialog shows it: folders first, both by name. Of a file it is the folder around it. */
async function list(asked: string): Promise<Listing> {
  const path = resolve(homedir(), asked.replace(/^~(?=\/|$)/, homedir()));
  const facts = await stat(path).catch(() => null);
  const folder = facts && !facts.isDirectory() ? dirname(path) : path;
  const parent = dirname(folder) === folder ? null : dirname(folder);
  try {
    const entries = await readdir(folder, { withFileTypes: true });
    const shown = await Promise.all(
      entries.map(async (entry) => ({
        name: entry.name,
        folder: entry.isSymbolicLink()
          ? ((await stat(join(folder, entry.name)).catch(() => null))?.isDirectory() ?? false)
          : entry.isDirectory(),
      })),
    );
    const { compare } = new Intl.Collator(undefined, { numeric: true });
    shown.sort((a, b) => Number(b.folder) - Number(a.folder) || compare(a.name, b.name));
    return { asked, folder, parent, entries: shown };
  } catch (error) {
    const reason = (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'does not exist' : 'cannot be read';
    return { asked, folder, parent, entries: [], error: `This folder ${reason}.` };
  }
}
