/**
 * Which component draws what. A subject adds its view by one line in its map; what has no line yet draws nothing.
 */
import type { Component } from 'svelte';
import CommitView from './commit/CommitView.svelte';
import ChangeBody from './diffs/ChangeBody.svelte';
import LogView from './ledgra/LogView.svelte';
import type { DocumentKind } from './editor/documents.ts';
import FileEditor from './editor/FileEditor.svelte';
import FindPanel from './search/FindPanel.svelte';
import HistoryView from './history/HistoryView.svelte';
import GitLog from './git-log/GitLog.svelte';
import MediaPreview from './media/MediaPreview.svelte';
import NoteBody from './notes/NoteBody.svelte';
import NotesView from './notes/NotesView.svelte';
import type { ToolView } from './docks/tool-windows.ts';
import ProxyView from './proxy/ProxyView.svelte';
import PullRequestsView from './github/PullRequestsView.svelte';
import ReviewView from './reviews/ReviewView.svelte';
import TasksView from './tasks/TasksView.svelte';
import TerminalView from './terminals/TerminalView.svelte';
import FileTree from './tree/FileTree.svelte';
import WorkspacesView from './worktrees/WorkspacesView.svelte';

/** The body of a tab: `id` names a document of `app.tabs`, or a shell. */
type TabBody = Component<{ id: string; groupId: string }>;
/**
 * The one editor of a pane. It stays, with its place and its undo, while another kind of tab is in front, and then
 * has no document.
 */
type FileBody = Component<{ id: string | null; groupId: string }>;

export const tabViews: { file?: FileBody } & Partial<Record<Exclude<DocumentKind, 'file'> | 'terminal', TabBody>> = {
  file: FileEditor,
  media: MediaPreview,
  diff: ChangeBody,
  merge: ChangeBody,
  note: NoteBody,
  review: ReviewView,
  terminal: TerminalView,
};

/** The bodies of the tool windows that docks/tool-windows.ts lists. One that is null is not there yet, nor its button. */
export const toolViews: Record<ToolView, Component | null> = {
  worktrees: WorkspacesView,
  tasks: TasksView,
  pulls: PullRequestsView,
  files: FileTree,
  commit: CommitView,
  history: HistoryView,
  notes: NotesView,
  run: LogView,
  proxy: ProxyView,
  find: FindPanel,
  git: GitLog,
};
