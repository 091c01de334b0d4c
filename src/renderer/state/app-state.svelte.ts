/**
 * The workbench's one store, made of parts. Each is given the parts that it needs, which stand above it: downwards one
 * calls, upwards one tells (see listeners.ts). A new subject adds its line here.
 */
import { AgentMoves } from '../agents/agent-moves.svelte.ts';
import { AgentRequests } from '../agents/agent-requests.svelte.ts';
import { AgentScreens } from '../agents/agent-screens.svelte.ts';
import { AgentTyping } from '../agents/agent-typing.svelte.ts';
import { AgentModels } from '../agents/agent-models.svelte.ts';
import { Agents } from '../agents/agents.svelte.ts';
import { Conversations } from '../agents/conversations.svelte.ts';
import { MenuBar } from '../agents/menu-bar.svelte.ts';
import { UnsentMessages } from '../agents/unsent-messages.ts';
import { Subagents } from '../agents/subagents.svelte.ts';
import { Carrying } from '../chats/carrying.ts';
import { Chats } from '../chats/chats.svelte.ts';
import { Takeovers } from '../chats/takeovers.ts';
import { Comments } from '../comments/comments.svelte.ts';
import { Commit } from '../commit/commit.svelte.ts';
import { Daemons } from '../daemons/daemons.svelte.ts';
import { Devices } from '../devices/devices.svelte.ts';
import { Diffs } from '../diffs/diffs.svelte.ts';
import { Docks } from '../docks/docks.svelte.ts';
import { Blame } from '../editor/blame.svelte.ts';
import { Documents } from '../editor/documents.svelte.ts';
import { Saving } from '../editor/saving.svelte.ts';
import { Files } from '../files/files.svelte.ts';
import { Closing } from '../frame/closing.svelte.ts';
import { Notice } from '../frame/notice.svelte.ts';
import { Branches } from '../git/branches.svelte.ts';
import { GitActions } from '../git/git-actions.svelte.ts';
import { Git } from '../git/git.svelte.ts';
import { Remotes } from '../git/remotes.svelte.ts';
import { Reports } from '../git/reports.svelte.ts';
import { Sequencer } from '../git/sequencer.svelte.ts';
import { GitHub } from '../github/github.svelte.ts';
import { Languages } from '../language/languages.svelte.ts';
import { GitLog } from '../git-log/git-log.svelte.ts';
import { Keyboard } from '../keyboard/keyboard.svelte.ts';
import { Notes } from '../notes/notes.svelte.ts';
import { Panes } from '../panes/panes.svelte.ts';
import { Sections } from '../panes/sections.svelte.ts';
import { Tabs } from '../panes/tabs.svelte.ts';
import { Reviews } from '../reviews/reviews.svelte.ts';
import { Composer } from '../proxy/composer.svelte.ts';
import { ProxyDevices } from '../proxy/devices/proxy-devices.svelte.ts';
import { ProxyStore } from '../proxy/proxy.svelte.ts';
import { Rules } from '../proxy/rules/rules.svelte.ts';
import { Captures } from '../screens/captures.svelte.ts';
import { Screens } from '../screens/screens.svelte.ts';
import { Search } from '../search/search.svelte.ts';
import { Settings } from '../settings/settings.svelte.ts';
import { AppLog } from '../tasks/app-log.svelte.ts';
import { Runs } from '../tasks/runs.svelte.ts';
import { Tasks } from '../tasks/tasks.svelte.ts';
import { Commands } from '../terminals/commands.svelte.ts';
import { Mentions } from '../terminals/mentions.svelte.ts';
import { Terminals } from '../terminals/terminals.svelte.ts';
import { Tree } from '../tree/tree.svelte.ts';
import { Tour } from '../tour/tour.svelte.ts';
import { Updates } from '../updates/updates.svelte.ts';
import { Usage } from '../usage/usage.svelte.ts';
import { Arrangement } from '../worktrees/arrangement.svelte.ts';
import { Moves } from '../worktrees/moves.svelte.ts';
import { NewWorktrees } from '../worktrees/new-worktrees.svelte.ts';
import { Overview } from '../worktrees/overview.svelte.ts';
import { ProjectIcons } from '../worktrees/project-icons.svelte.ts';
import { Projects } from '../worktrees/projects.svelte.ts';
import { RecentFolders } from '../worktrees/recent-folders.svelte.ts';
import { Removals } from '../worktrees/removals.svelte.ts';
import { Worktrees } from '../worktrees/worktrees.svelte.ts';
import { Folder } from './folder.svelte.ts';
import { OperationHistory } from './operation-history.svelte.ts';
import type { RestoredWindow } from './restored-window.ts';

/** Of its own, so that what the last page left is there before the first part is built. */
class Page {
  constructor(protected restored: RestoredWindow) {}
}

export class AppState extends Page {
  readonly notice = new Notice();
  readonly settings = new Settings();
  readonly folder = new Folder(this.notice);
  readonly history = new OperationHistory(this.notice, this.folder);
  readonly sections = new Sections(this.restored);
  readonly keyboard = new Keyboard(this.sections);
  readonly panes = new Panes(this.sections, this.keyboard);
  readonly docks = new Docks(this.sections, this.keyboard, this.panes);
  readonly tabs = new Tabs(this.notice, this.sections, this.keyboard, this.panes);
  readonly reports = new Reports(this.folder);
  readonly tour = new Tour(this.folder, this.panes, this.docks);
  readonly git = new Git(this.folder, this.reports, this.docks);
  readonly gitActions = new GitActions(this.folder, this.history, this.reports, this.git);
  readonly remotes = new Remotes(this.folder, this.docks, this.reports, this.git);
  readonly branches = new Branches(this.notice, this.folder, this.history, this.reports, this.git, this.gitActions);
  readonly github = new GitHub(
    this.notice,
    this.settings,
    this.folder,
    this.docks,
    this.git,
    this.remotes,
    this.branches,
  );
  readonly sequencer = new Sequencer(
    this.notice,
    this.folder,
    this.history,
    this.docks,
    this.reports,
    this.git,
    this.gitActions,
    this.remotes,
  );
  readonly gitLog = new GitLog(this.folder, this.sections, this.docks, this.reports, this.git);
  readonly arrangement = new Arrangement();
  readonly worktrees = new Worktrees(this.notice, this.folder, this.sections, this.docks, this.arrangement);
  readonly documents = new Documents(this.folder, this.sections, this.panes, this.docks);
  readonly reviews = new Reviews(this.notice, this.history, this.sections, this.github, this.panes, this.documents);
  readonly saving = new Saving(this.notice, this.folder, this.sections, this.git, this.worktrees, this.documents);
  readonly updates = new Updates(this.notice, this.saving);
  readonly blame = new Blame(this.notice, this.folder, this.git, this.documents, this.saving);
  readonly notes = new Notes(this.notice, this.sections, this.keyboard, this.panes, this.documents, this.saving);
  readonly diffs = new Diffs(
    this.notice,
    this.folder,
    this.sections,
    this.panes,
    this.tabs,
    this.reports,
    this.git,
    this.worktrees,
    this.documents,
    this.saving,
  );
  readonly search = new Search(this.folder, this.docks, this.documents, this.saving);
  readonly terminals = new Terminals(
    this.restored,
    this.notice,
    this.folder,
    this.sections,
    this.keyboard,
    this.panes,
    this.tour,
    this.git,
    this.worktrees,
    this.documents,
  );
  readonly languages = new Languages(this.notice, this.folder, this.documents, this.terminals);
  readonly mentions = new Mentions(this.folder, this.documents, this.terminals);
  readonly commands = new Commands(this.notice, this.worktrees, this.terminals);
  readonly agents = new Agents(this.notice, this.sections, this.panes, this.worktrees, this.terminals);
  readonly conversations = new Conversations(this.sections, this.worktrees, this.terminals, this.agents);
  readonly agentModels = new AgentModels();
  readonly agentScreens = new AgentScreens(this.docks, this.terminals);
  readonly agentTyping = new AgentTyping(this.notice, this.terminals, this.agents, this.agentScreens);
  readonly unsentMessages = new UnsentMessages(this.notice, this.terminals, this.agentTyping);
  readonly agentMoves = new AgentMoves(this.notice, this.worktrees, this.terminals, this.agents, this.conversations);
  readonly subagents = new Subagents(this.notice, this.terminals, this.agents, this.agentScreens, this.agentTyping);
  readonly menuBar = new MenuBar(this.worktrees, this.terminals, this.agents, this.agentScreens, this.agentTyping);
  readonly usage = new Usage(this.sections, this.terminals);
  readonly tree = new Tree(this.folder, this.panes, this.docks, this.documents, this.diffs);
  readonly files = new Files(
    this.notice,
    this.folder,
    this.history,
    this.sections,
    this.git,
    this.documents,
    this.saving,
    this.terminals,
    this.tree,
  );
  readonly tasks = new Tasks(this.notice, this.folder, this.sections, this.git, this.saving);
  readonly devices = new Devices(this.notice, this.folder, this.sections, this.worktrees, this.tasks);
  readonly screens = new Screens(this.notice, this.sections, this.keyboard, this.devices);
  readonly captures = new Captures(this.notice);
  readonly daemons = new Daemons(this.notice);
  readonly appLog = new AppLog(this.folder, this.git, this.tasks, this.devices);
  readonly runs = new Runs(this.notice, this.folder, this.reports, this.tasks, this.devices, this.screens, this.appLog);
  readonly rules = new Rules(this.notice, this.folder, this.history);
  readonly proxy = new ProxyStore(this.notice, this.docks, this.history);
  readonly proxyDevices = new ProxyDevices(this.notice, this.folder, this.docks, this.devices, this.runs, this.proxy);
  readonly composer = new Composer(
    this.notice,
    this.history,
    this.keyboard,
    this.docks,
    this.rules,
    this.proxy,
    this.proxyDevices,
  );
  readonly commit = new Commit(
    this.notice,
    this.folder,
    this.history,
    this.docks,
    this.reports,
    this.git,
    this.gitActions,
    this.remotes,
    this.documents,
    this.saving,
    this.diffs,
    this.tasks,
  );
  readonly comments = new Comments(
    this.notice,
    this.folder,
    this.git,
    this.documents,
    this.saving,
    this.diffs,
    this.worktrees,
    this.terminals,
    this.agents,
    this.agentScreens,
    this.agentTyping,
    this.subagents,
  );
  readonly chats = new Chats(
    this.notice,
    this.history,
    this.keyboard,
    this.sections,
    this.panes,
    this.docks,
    this.documents,
    this.agents,
    this.terminals,
  );
  readonly closing = new Closing(this.notice, this.terminals, this.tasks, this.chats);
  readonly carrying = new Carrying(
    this.notice,
    this.folder,
    this.keyboard,
    this.worktrees,
    this.terminals,
    this.agents,
    this.conversations,
    this.chats,
  );
  readonly takeovers = new Takeovers(
    this.notice,
    this.worktrees,
    this.terminals,
    this.agents,
    this.agentScreens,
    this.agentTyping,
    this.chats,
    this.carrying,
  );
  readonly recentFolders = new RecentFolders(this.notice, this.folder);
  readonly moves = new Moves(
    this.notice,
    this.folder,
    this.sections,
    this.keyboard,
    this.panes,
    this.docks,
    this.git,
    this.branches,
    this.arrangement,
    this.worktrees,
    this.documents,
    this.saving,
    this.terminals,
    this.agents,
    this.conversations,
    this.tree,
    this.devices,
    this.recentFolders,
  );
  readonly projects = new Projects(
    this.notice,
    this.folder,
    this.sections,
    this.worktrees,
    this.documents,
    this.saving,
    this.terminals,
    this.conversations,
    this.tasks,
    this.moves,
  );
  readonly projectIcons = new ProjectIcons();
  readonly newWorktrees = new NewWorktrees(
    this.notice,
    this.folder,
    this.sections,
    this.keyboard,
    this.reports,
    this.arrangement,
    this.worktrees,
    this.terminals,
    this.tasks,
    this.agents,
    this.agentTyping,
    this.moves,
    this.carrying,
  );
  readonly removals = new Removals(
    this.notice,
    this.folder,
    this.history,
    this.reports,
    this.git,
    this.arrangement,
    this.worktrees,
    this.saving,
    this.devices,
    this.comments,
    this.moves,
    this.projects,
  );
  readonly agentRequests = new AgentRequests(
    this.folder,
    this.keyboard,
    this.docks,
    this.worktrees,
    this.terminals,
    this.agents,
    this.agentScreens,
    this.runs,
    this.moves,
    this.newWorktrees,
  );
  readonly overview = new Overview(
    this.folder,
    this.arrangement,
    this.worktrees,
    this.terminals,
    this.tasks,
    this.agents,
    this.agentScreens,
    this.agentMoves,
    this.subagents,
    this.newWorktrees,
  );

  /** Once, right after the store is built: each part begins what runs as long as the page does. */
  start(): void {
    for (const part of Object.values(this) as { start?(): void }[]) part.start?.();
  }
}
