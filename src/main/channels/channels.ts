import type { Channels } from '../../desktop/channels.ts';
import { behindTheObject, channels } from '../../shared/channels.ts';
import { agentHandlers, agentReplyHandlers } from './agents.ts';
import { appHandlers, editHandlers, menuBarHandlers, settingsHandlers, updateHandlers, windowHandlers } from './app.ts';
import { chatAgentHandlers, chatHandlers } from './chats.ts';
import { deviceHandlers, deviceMirrorHandlers, deviceRecordingHandlers, mirrorWindowHandlers } from './devices.ts';
import { clipboardHandlers, documentHandlers, fileHandlers, imageHandlers } from './files.ts';
import { gitHandlers } from './git.ts';
import { githubHandlers } from './github.ts';
import { type Handlers, registerHandlers } from './handlers.ts';
import { keeperHandlers } from './keeper.ts';
import { languageHandlers } from './language.ts';
import { noteHandlers } from './notes.ts';
import { proxyHandlers } from './proxy.ts';
import { daemonHandlers, runHandlers } from './runs.ts';
import type { Root } from '../root.ts';
import { terminalHandlers, terminalLineHandlers } from './terminals.ts';
import { workspaceHandlers } from './workspace.ts';
import { worktreeHandlers } from './worktrees.ts';

const everything = { ...channels, ...behindTheObject };

/** Every handler, in the groups of the object that the page sees. */
export function handlersOver(root: Root): Handlers<typeof everything> {
  return {
    ...workspaceHandlers(root),
    ...documentHandlers(root),
    ...deviceHandlers(root),
    ...runHandlers(root),
    ...appHandlers(root),
    deviceRecording: deviceRecordingHandlers(root),
    deviceMirror: deviceMirrorHandlers(root),
    proxy: proxyHandlers(root),
    mirrorWindow: mirrorWindowHandlers(root),
    files: fileHandlers(root),
    images: imageHandlers(root),
    update: updateHandlers(root),
    language: languageHandlers(root),
    daemons: daemonHandlers(root),
    clipboard: clipboardHandlers(root),
    terminal: terminalHandlers(root),
    edit: editHandlers(root),
    keeper: keeperHandlers(root),
    git: gitHandlers(root),
    worktrees: worktreeHandlers(root),
    chats: chatHandlers(root),
    chatAgent: chatAgentHandlers(root),
    agents: agentHandlers(root),
    notes: noteHandlers(root),
    github: githubHandlers(root),
    menuBar: menuBarHandlers(root),
    window: windowHandlers(root),
    agentReplies: agentReplyHandlers(root),
    settings: settingsHandlers(root),
    terminalLine: terminalLineHandlers(root),
  };
}

export function registerChannels(registry: Channels, root: Root): void {
  registerHandlers(registry, everything, handlersOver(root));
}
