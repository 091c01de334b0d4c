/** One language server's program, and the talk with it. */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { basename, extname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath, pathToFileURL } from 'node:url';
import {
  createMessageConnection,
  type MessageConnection,
  StreamMessageReader,
  StreamMessageWriter,
} from 'vscode-jsonrpc/node';
import { isRecord } from '../../shared/is-record.ts';
import { reasonIn } from '../../shared/last-words.ts';
import type { LanguageEvent, LanguageServerStatus, TextChange } from '../../shared/language.ts';
import { spawnGuarded } from '../tasks/guarded.ts';
import { signalGroup } from '../tasks/process-group.ts';
import { absolutePath } from '../tasks/search-path.ts';

/** A large project is read before the first word. */
const START_MS = 30_000;
const END_MS = 1_000;
/** Changes are wanted whole, as ranges, or not at all. */
const WHOLE = 1;
const NOTHING = 0;

type Command = { name: string; program: string; args: readonly string[] };

export class LanguageServer {
  #child: ChildProcess;
  #connection: MessageConnection;
  #documents = new Set<string>();
  #sync = WHOLE;
  #isOver = false;
  #lastWords = '';
  readonly started: Promise<Omit<LanguageServerStatus, 'languageId'>>;

  constructor(
    private root: string,
    private command: Command,
    private tell: (event: LanguageEvent) => void,
  ) {
    const { program, args } = command;
    // Most are scripts, and look for the program that runs them.
    const env = { ...process.env, PATH: absolutePath(process.env['PATH']) };
    this.#child = spawnGuarded(program, args, { cwd: root, env, stdio: 'pipe' });
    const { stdin, stdout, stderr } = this.#child;
    this.#connection = createMessageConnection(new StreamMessageReader(stdout!), new StreamMessageWriter(stdin!));
    stderr!.on('data', (bytes) => (this.#lastWords = `${this.#lastWords}${bytes}`.slice(-2_000)));
    stdin!.on('error', () => {});
    const gone = new Promise<never>((_, reject) => {
      const over = (reason: string) => {
        this.#leave();
        reject(new Error(reason));
      };
      this.#child.on('error', ({ message }) => over(message));
      this.#child.on('exit', () => this.#kill());
      this.#child.on('close', () => over(reasonIn(this.#lastWords) || 'It ended at once.'));
    });
    this.#answerItsQuestions();
    this.#connection.listen();
    // What it said before it went tells more than that nobody listens any more.
    const begun = this.#begin().catch(async (error) => {
      await Promise.race([gone, sleep(END_MS, null, { ref: false })]);
      throw error;
    });
    this.started = Promise.race([begun, gone, sleep(START_MS, null, { ref: false }).then(tooLong)]).then(
      () => ({ state: 'running', name: command.name, ...(this.#sync === WHOLE && { fullSync: true }) }),
      (error) => {
        this.#kill();
        return { state: 'failed', name: command.name, reason: `${command.name} would not start: ${error.message}` };
      },
    );
  }

  get isOver(): boolean {
    return this.#isOver;
  }

  async #begin(): Promise<void> {
    const rootUri = pathToFileURL(this.root).href;
    const { capabilities } = (await this.#connection.sendRequest('initialize', {
      // It ends by itself when this program is gone.
      processId: process.pid,
      rootUri,
      workspaceFolders: [{ uri: rootUri, name: basename(this.root) }],
      capabilities: {
        textDocument: { synchronization: { didSave: true }, publishDiagnostics: {} },
        workspace: { configuration: true, workspaceFolders: true },
        window: { workDoneProgress: true },
      },
    })) as { capabilities?: { textDocumentSync?: number | { change?: number } } };
    const sync = capabilities?.textDocumentSync;
    this.#sync = (typeof sync === 'object' ? sync.change : sync) ?? NOTHING;
    await this.#connection.sendNotification('initialized', {});
  }

  /** Each waits for its answer for ever. Those that are not known here are refused by the connection. */
  #answerItsQuestions(): void {
    const answers: Record<string, (params: { items?: unknown[] }) => unknown> = {
      'workspace/configuration': ({ items }) => (items ?? []).map(() => null),
      'workspace/workspaceFolders': () => [{ uri: pathToFileURL(this.root).href, name: basename(this.root) }],
      'workspace/applyEdit': () => ({ applied: false }),
      'client/registerCapability': () => null,
      'client/unregisterCapability': () => null,
      'window/workDoneProgress/create': () => null,
      'window/showMessageRequest': () => null,
    };
    for (const [method, answer] of Object.entries(answers)) this.#connection.onRequest(method, answer);
    this.#connection.onNotification((method, params) => this.tell({ method, params: withPath(params) }));
    this.#connection.onError(() => {});
  }

  /** The whole group: a helper that was left behind may hold its output open. */
  #kill(): void {
    if (this.#child.pid) signalGroup(this.#child.pid, 'SIGKILL');
  }

  #leave(): void {
    if (this.#isOver) return;
    this.#isOver = true;
    this.#documents.clear();
    this.#connection.dispose();
    this.tell({ kind: 'exited', root: this.root, server: this.command.name });
  }

  async #notify(method: string, params: object): Promise<boolean> {
    if (this.#isOver) return false;
    await this.#connection.sendNotification(method, params);
    return true;
  }

  async open(languageId: string, uri: string, version: number, text: string): Promise<boolean> {
    // Some end at half a letter, which stands for a byte that is none.
    const textDocument = { uri, languageId: dialectOf(languageId, uri), version, text: text.toWellFormed() };
    // The next change may be here before this one has left.
    if (!this.#isOver) this.#documents.add(uri);
    return this.#notify('textDocument/didOpen', { textDocument });
  }

  async change(uri: string, version: number, changes: readonly TextChange[]): Promise<boolean> {
    if (!this.#documents.has(uri)) return false;
    if (this.#sync === NOTHING) return true;
    const contentChanges = changes.map((change) => ({ ...change, text: change.text.toWellFormed() }));
    return this.#notify('textDocument/didChange', { textDocument: { uri, version }, contentChanges });
  }

  async save(uri: string): Promise<boolean> {
    return this.#documents.has(uri) && this.#notify('textDocument/didSave', { textDocument: { uri } });
  }

  async close(uri: string): Promise<boolean> {
    return this.#documents.delete(uri) && this.#notify('textDocument/didClose', { textDocument: { uri } });
  }

  async request(method: string, params: unknown): Promise<unknown> {
    if (this.#isOver) throw new Error(`${this.command.name} is not running.`);
    return this.#connection.sendRequest(method, params);
  }

  async stop(): Promise<void> {
    if (this.#isOver) return;
    const gone = once(this.#child, 'close');
    const asked = this.#connection.sendRequest('shutdown').then(
      () => this.#connection.sendNotification('exit'),
      () => {},
    );
    await Promise.race([Promise.all([asked, gone]), sleep(END_MS, null, { ref: false })]);
    if (!this.#isOver) this.#kill();
    await gone;
  }
}

const tooLong = () => Promise.reject(new Error('it gave no answer.'));

/** Servers tell these apart, and the editor does not. */
function dialectOf(languageId: string, uri: string): string {
  return /^\.[jt]sx$/.test(extname(uri)) ? `${languageId}react` : languageId;
}

/** Whoever hears it knows files by their path. */
function withPath(params: unknown): unknown {
  if (!isRecord(params) || typeof params['uri'] !== 'string' || !params['uri'].startsWith('file:')) return params;
  return { ...params, path: fileURLToPath(params['uri']) };
}
