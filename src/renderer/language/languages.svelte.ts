/**
 * Open texts under a language server, and how those servers stand. Behind `LANGUAGE_INTELLIGENCE`: with it off nothing
 * is sent, kept or shown.
 */
import {
  LANGUAGE_INTELLIGENCE,
  type LanguageEvent,
  type LanguageServerStatus,
  type TextChange,
  type TextRange,
} from '../../shared/language.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { firstPrompt } from '../terminals/first-prompt.ts';
import { runInNewShell } from '../terminals/sessions.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';

const ASK_AGAIN_MS = 2_000;
const MOST_INSTALL_MS = 15 * 60_000;

export type Diagnostic = { range: TextRange; severity?: number; message: string; source?: string; code?: unknown };

/** A text in the editor, as its server needs it. */
export interface ServedText {
  readonly path: string;
  readonly language: string;
  version(): number;
  read(): string;
  /** Underlines these, and nothing that was underlined before. */
  show(diagnostics: readonly Diagnostic[]): void;
}

type Status = LanguageServerStatus & { languageId: string; root: string };
type Open = { text: ServedText; root: string; fullSync: boolean };

const keyOf = (root: string, languageId: string) => `${root}\0${languageId}`;

export class Languages {
  /** By folder and language. */
  statuses = $state.raw<ReadonlyMap<string, Status>>(new Map());
  readonly #asked = new Map<string, Promise<LanguageServerStatus>>();
  /** By path: those that the editor holds, and of these the ones that a server has. */
  readonly #texts = new Map<string, ServedText>();
  readonly #open = new Map<string, Open>();
  readonly #installing = new Set<string>();

  /** That of the file in front. */
  readonly current = $derived.by(() => {
    const tab = this.documents.activeTab;
    const root = this.folder.workspace?.rootPath;
    if (!tab || tab.kind === 'media' || root === undefined) return null;
    const status = this.statuses.get(keyOf(root, tab.language)) ?? null;
    return status?.state === 'unsupported' ? null : status;
  });

  constructor(
    private notice: Notice,
    private folder: Folder,
    private documents: Documents,
    private terminals: Terminals,
    private isOn = LANGUAGE_INTELLIGENCE,
  ) {}

  start(): void {
    if (this.isOn) tarvik.language.onEvent((event) => this.hear(event));
  }

  #report(root: string, languageId: string, status: LanguageServerStatus | null): void {
    const statuses = new Map(this.statuses);
    if (status) statuses.set(keyOf(root, languageId), { ...status, languageId, root });
    else statuses.delete(keyOf(root, languageId));
    this.statuses = statuses;
  }

  // Texts

  open(text: ServedText): void {
    if (!this.isOn) return;
    this.#texts.set(text.path, text);
    void this.#hand(text);
  }

  async #hand(text: ServedText): Promise<void> {
    const { path, language } = text;
    const root = this.folder.workspace?.rootPath;
    if (root === undefined) return;
    const status = await this.#serverOf(root, language);
    if (status.state !== 'running' || this.#texts.get(path) !== text || this.#open.has(path)) return;
    // Every change from here on is told after this.
    this.#open.set(path, { text, root, fullSync: status.fullSync === true });
    this.#follow(path, tarvik.at(root).language.didOpen(language, path, text.version(), text.read()));
  }

  #serverOf(root: string, language: string): Promise<LanguageServerStatus> {
    const key = keyOf(root, language);
    let asked = this.#asked.get(key);
    if (!asked) {
      const failed = ({ message }: Error) => ({ state: 'failed', reason: message }) as const;
      asked = tarvik.at(root).language.ensure(language).catch(failed);
      this.#asked.set(key, asked);
      void asked.then((status) => this.#report(root, language, status));
    }
    return asked;
  }

  /** What a server does not take is no longer told to it. */
  #follow(path: string, told: Promise<boolean>): void {
    const open = this.#open.get(path);
    const refused = () => this.#open.get(path) === open && this.#open.delete(path);
    told.then((isTaken) => isTaken || refused(), refused);
  }

  change(path: string, changes: readonly TextChange[]): void {
    const open = this.#open.get(path);
    if (!open) return;
    const { text, root, fullSync } = open;
    const told = fullSync ? [{ text: text.read() }] : changes;
    this.#follow(path, tarvik.at(root).language.didChange(text.language, path, text.version(), told));
  }

  save(path: string): void {
    const open = this.#open.get(path);
    if (open)
      void tarvik
        .at(open.root)
        .language.didSave(open.text.language, path)
        .catch(() => {});
  }

  close(path: string): void {
    this.#texts.delete(path);
    const open = this.#open.get(path);
    if (!open) return;
    this.#open.delete(path);
    open.text.show([]);
    void tarvik
      .at(open.root)
      .language.didClose(open.text.language, path)
      .catch(() => {});
  }

  hear(event: LanguageEvent): void {
    if (event.kind === 'exited') return this.#exited(event.root, event.server);
    const { method, params } = event;
    if (method !== 'textDocument/publishDiagnostics' || !isRecord(params)) return;
    const text = this.#texts.get(String(params['path']));
    text?.show(Array.isArray(params['diagnostics']) ? params['diagnostics'] : []);
  }

  #exited(root: string, server: string): void {
    for (const { languageId, name, root: own } of this.statuses.values()) {
      if (own !== root || name !== server) continue;
      this.#report(root, languageId, { state: 'stopped', name });
      this.#leave(root, languageId);
    }
  }

  #leave(root: string, languageId: string): void {
    for (const [path, open] of this.#open)
      if (open.root === root && open.text.language === languageId) this.#open.delete(path);
  }

  // Servers

  /** The next file of its language starts a new one. */
  #forget({ root, languageId }: Status): void {
    this.#asked.delete(keyOf(root, languageId));
    this.#report(root, languageId, null);
    this.#leave(root, languageId);
  }

  /** The status bar's button: brings what is missing, lets go of what has failed. */
  async use(): Promise<void> {
    const status = this.current;
    if (!status) return;
    const { name, install, state, reason } = status;
    if (install) return this.#install(status, name ?? 'the language server', install);
    if (state === 'stopped' || state === 'failed') {
      this.#forget(status);
      this.notice.flash(`${name ?? 'The language server'} will start again on the next file opened.`);
    } else if (reason) this.notice.refuse(reason);
  }

  async #install(status: Status, name: string, command: string): Promise<void> {
    const { languageId } = status;
    if (this.#installing.has(languageId)) return this.notice.flash(`${name} is already being installed.`);
    const choice = await tarvik.language.offerInstall(name, command);
    if (choice === 'copy') return this.notice.copyText(command, `Copied: ${command}`);
    if (choice !== 'install') return;
    const id = await this.terminals.newTerminal({ title: `Install ${name}`, awaitsCommand: true });
    if (id === null) return;
    this.#installing.add(languageId);
    await firstPrompt(id);
    runInNewShell(id, command);
    this.notice.flash(`Installing ${name} in a terminal.`);
    const isThere = await this.#awaitProgram(languageId);
    this.#installing.delete(languageId);
    if (!isThere) return;
    this.#forget(status);
    for (const text of this.#texts.values()) if (text.language === languageId) void this.#hand(text);
    this.notice.flash(`${name} is installed and starting.`);
  }

  async #awaitProgram(languageId: string): Promise<boolean> {
    for (const end = performance.now() + MOST_INSTALL_MS; performance.now() < end;) {
      await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS));
      if (await tarvik.language.installed(languageId).catch(() => false)) return true;
    }
    return false;
  }
}
