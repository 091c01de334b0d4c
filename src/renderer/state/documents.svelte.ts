/**
 * The open documents: one record each, however many panes show it. Panes hold only ids, so that a stored layout
 * can open everything again.
 */
import { type DocumentTab, fileTab, type Reveal } from '../editor/documents.ts';
import { failureText } from '../failure.ts';
import { SearchState } from './search.svelte.ts';

export class DocumentState extends SearchState {
  tabs = $state<DocumentTab[]>([]);
  /** A place that the editor shows as soon as it has that document in front of the focused pane. */
  pendingReveal = $state.raw<{ tabId: string; target: Reveal } | null>(null);
  /** Set by the editor whose selection changed last; asked only when somebody wants the text, which may be long. */
  readSelection: () => string = () => '';

  get editorSelection(): string {
    return this.readSelection();
  }

  documentOf(id: string | null): DocumentTab | null {
    return this.tabs.find((tab) => tab.id === id) ?? null;
  }

  /** The document in front of the focused pane. */
  get activeTab(): DocumentTab | null {
    return this.documentOf(this.activeTabId);
  }

  async openFile(path: string, reveal?: Reveal, groupId: string | null = null): Promise<void> {
    this.app.leaveChat();
    this.revealEditor();
    this.app.rememberFile(path);
    // Before the file is read: a click elsewhere during a slow read does not change where the tab lands.
    this.placeItem(groupId, { kind: 'file', id: path });
    if (reveal) this.pendingReveal = { tabId: path, target: reveal };
    await this.ensureTab(path);
  }

  /** Opens the document behind a tab, unless it is open. An id that names nothing adds none. */
  async ensureTab(id: string): Promise<void> {
    if (this.documentOf(id) || !id.startsWith('/')) return;
    // The stamp is never newer than the text: a write between the two is then seen as one.
    const [file, [stamp]] = await Promise.all([
      tarvik
        .readFile(id)
        .catch((error) => ({ path: id, content: '', languageId: 'plaintext', error: failureText(error) })),
      tarvik.fileStamps([id]).catch(() => []),
    ]);
    if (this.documentOf(id)) return;
    const tab = fileTab({ ...file, path: id });
    if (stamp) stampTab(tab, stamp);
    this.tabs = [...this.tabs, tab];
  }

  /** Shows a picture or sound as the text that it is made of. */
  async openAsText(path: string): Promise<void> {
    const read = fileTab(await tarvik.readFile(path, true));
    const tab = this.documentOf(path);
    if (tab) Object.assign(tab, { media: undefined, error: undefined }, read);
  }

  /** Whoever opens something wants to see it: a panel that covers the panes steps back. */
  revealEditor(): void {
    if (this.panelVisible) this.setPanelZoom('split');
  }
}

/** Keeps what a stamp says of an existing file. */
export function stampTab(
  tab: DocumentTab,
  { exists, len, modifiedMs }: { exists: boolean; len: number; modifiedMs?: number },
): void {
  if (exists) tab.stamp = { len, ...(modifiedMs !== undefined && { modifiedMs }) };
}
