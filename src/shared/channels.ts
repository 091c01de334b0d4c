import { agentReplies, agents } from './channels/agents.ts';
import { app, edit, menuBar, settings, update, window } from './channels/app.ts';
import { chatAgent, chats } from './channels/chats.ts';
import { deviceMirror, deviceRecording, devices, mirrorWindow } from './channels/devices.ts';
import { clipboard, documents, files, images } from './channels/files.ts';
import { git } from './channels/git.ts';
import { github } from './channels/github.ts';
import { keeper } from './channels/keeper.ts';
import type { PageSide } from './channels/kinds.ts';
import { language } from './channels/language.ts';
import { notes } from './channels/notes.ts';
import { proxy } from './channels/proxy.ts';
import { daemons, runs } from './channels/runs.ts';
import { terminal, terminalLine } from './channels/terminals.ts';
import { workspace } from './channels/workspace.ts';
import { worktrees } from './channels/worktrees.ts';

/** Everything a page can ask, tell and hear, arranged as the one object it sees. */
export const channels = {
  ...workspace,
  ...documents,
  ...devices,
  ...runs,
  ...app,
  deviceRecording,
  proxy,
  deviceMirror,
  mirrorWindow,
  files,
  images,
  update,
  language,
  daemons,
  clipboard,
  terminal,
  edit,
  keeper,
  git,
  worktrees,
  chats,
  chatAgent,
  agents,
  notes,
  github,
  menuBar,
  window,
};

/** What the object sends and hears by itself. */
export const behindTheObject = { agentReplies, settings, terminalLine };

/** The page's one way to the rest of the program, its global `tarvik`. */
export type TarvikBridge = PageSide<typeof channels> & {
  /** The same, but what is asked is asked about this folder, which need not be open any more. */
  at(folder: string): TarvikBridge;
  /** The operating system's name as Node.js gives it; "darwin" is macOS. */
  readonly platform: string;
};
