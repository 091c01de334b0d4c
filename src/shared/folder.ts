import type { DetectedProject } from './workspace.ts';

/** A project found in the open folder, as the page shows it. */
type OpenedProject = {
  id: string;
  name: string;
  rootPath: string;
  kind: DetectedProject['primary']['providerId'];
  kindLabel: string;
  confidence: number;
  markers: string[];
};

/** The open folder; `name` is the main repository's for a linked worktree. */
export type OpenedWorkspace = {
  rootPath: string;
  name: string;
  projects: OpenedProject[];
  detectionMs: number;
  repository?: string; // the main checkout of the repository that holds the folder
  taskPrefix: string;
};

/** A picture that a link named and that may be shown. */
export type LinkedPicture = { path: string; name: string; bytes: number; url: string };

/** What a paste can bring: copied files, plain text, or else a picture. */
export type PasteContents = { text: string; files: string[]; image: boolean };
