import { basename, join } from 'node:path';
import { keepPrivatelyIn } from '../core/files/private-folder.ts';
import type { Desktop } from '../desktop/desktop.ts';
import { KeepAwake } from '../desktop/keep-awake.ts';
import { Keychain } from '../desktop/keychain.ts';
import type { Keyring } from '../desktop/keyring.ts';
import { hasSurelyEnded, nameForAll } from '../desktop/lock.ts';
import { SecretService } from '../desktop/secret-service.ts';
import { agents } from '../shared/channels/agents.ts';
import { update } from '../shared/channels/app.ts';
import { documents } from '../shared/channels/files.ts';
import { github as gitHubChannels } from '../shared/channels/github.ts';
import { notes as noteChannels } from '../shared/channels/notes.ts';
import { daemons as buildDaemons, runs } from '../shared/channels/runs.ts';
import { AwakeShells } from './agents/awake-shells.ts';
import { claudeSessionOf } from './agents/claude-sessions.ts';
import { LimitsReader } from './agents/limits.ts';
import { AgentsMenuBar } from './agents/menu-bar.ts';
import { AgentUsage } from './agents/usage/agent-usage.ts';
import { WorktreeAgentSwitch } from './agents/worktree-agent.ts';
import { agentTools } from './agent-tools/agent-tools.ts';
import { askDeveloper } from './agent-tools/ask-developer.ts';
import { McpBridge } from './agent-tools/mcp-bridge.ts';
import { AgentRegistration } from './agent-tools/registration.ts';
import { mcpSocketPath } from './agent-tools/socket-path.ts';
import { nearnessOf } from './agent-tools/tool.ts';
import { RUN_SESSION_ID } from '../shared/consoles.ts';
import type { UnwrittenNotes } from '../shared/notes.ts';
import type { Push } from './channels/handlers.ts';
import { chatServices } from './chats/chats.ts';
import { AndroidCli } from './devices/android-cli.ts';
import { DeviceInspector } from './devices/device-inspector.ts';
import { DeviceTargets } from './devices/device-targets.ts';
import { Devices, keptEmulators } from './devices/devices.ts';
import { Endings } from './endings.ts';
import { FolderLists } from './folder/folder-lists.ts';
import { FolderWatch } from './folder/folder-watch.ts';
import { FolderOpener } from './folder/open-folder.ts';
import { OpenedFolders } from './folder/opened-folders.ts';
import { terminal, terminalLine } from '../shared/channels/terminals.ts';
import { RepositoryPrograms } from './git/repository-programs.ts';
import type { WindowSketch } from './frame/window-sketch.ts';
import { gitHub } from './github/github.ts';
import { inspectIcon } from './icons/inspect-icon.ts';
import { ProjectIcons } from './icons/project-icons.ts';
import { LinkedPictures } from './media/linked-pictures.ts';
import { MediaAddresses } from './media/media-addresses.ts';
import { native, prepareNative } from './native.ts';
import { hostScript, RELAY_SCRIPT, SIMULATOR_HELPER } from './places.ts';
import { Keeper } from './keeper/keeper.ts';
import { keychainKey, sealedFileKey } from './notes/notes-key.ts';
import { NotesService } from './notes/notes-service.ts';
import { JsonFile } from './profile/json-file.ts';
import { debuggingProxy } from './proxy/proxy.ts';
import { PageQuestions } from './questions/questions.ts';
import { RunService } from './runs/run-service.ts';
import { DaemonService } from './tasks/daemon-service.ts';
import { createTasks } from './tasks/tasks.ts';
import { TerminalHost } from './terminals/terminal-host.ts';
import { deviceScreens } from './screens/device-screens.ts';
import { PlatformSetup } from './setup/platform-setup.ts';
import { ForeignMemory } from './settings/foreign-memory.ts';
import { SharedSettings } from './settings/shared-settings.ts';
import { buildSettings, updateFeed } from './updates/build-settings.ts';
import { thisMac } from './updates/mac.ts';
import { UpdateService } from './updates/update-service.ts';
import type { Theme } from './theme/theme.ts';
import { gradleMemory } from './workspace/gradle-memory.ts';
import { WorkspaceService } from './workspace/workspace-service.ts';
import { WorkspaceTasks } from './workspace/workspace-tasks.ts';
import { agentProgram } from './worktrees/naming/agent-program.ts';
import { WorktreeNamer } from './worktrees/naming/namer.ts';
import { RemovalQuestions } from './worktrees/removal-questions.ts';
import { Worktrees } from './worktrees/worktrees.ts';

/** What was there before the services, for the window to open with. */
export type Looks = { theme: Theme; sketch: WindowSketch };

/**
 * Builds every service of the main process, each once and after those it is given. What a service needs of the
 * others comes through its constructor; nothing runs before `start`. Whatever outlives a call says how it ends.
 */
export function buildRoot(desktop: Desktop, { theme, sketch }: Looks) {
  const push: Push = (event, ...payload) => desktop.page?.send(event.channel, ...payload);
  const endings = new Endings();
  const own = endings.own.bind(endings);
  const questions = new PageQuestions(() => desktop.page);
  desktop.on('gone', (page) => questions.forget(page));
  const keyring: Keyring =
    process.platform === 'darwin' ? new Keychain() : new SecretService(hostScript('keyring-host'));
  const notesFolder = join(desktop.folders.profile, 'notes');
  let unwrittenNotes: UnwrittenNotes | null = null;
  const tellUnwritten = () => push(noteChannels.onUnwritten, unwrittenNotes);
  const notes = new NotesService(
    notesFolder,
    process.platform === 'darwin' ? keychainKey(keyring) : sealedFileKey(notesFolder, keyring),
    (unwritten) => {
      unwrittenNotes = unwritten;
      tellUnwritten();
    },
  );
  // The next page has not heard of it.
  desktop.on('opened', () => unwrittenNotes && tellUnwritten());
  own('the notes', () => notes.stop());
  const keeper = new Keeper(desktop.folders.profile);
  own('what is being written', () => keeper.refusal());
  const terminals = new TerminalHost(
    hostScript('terminal-host'),
    (ids) => {
      for (const id of ids) push(terminalLine.lost, { id, code: -1 });
      push(terminal.onLost);
    },
    async ({ agent, agentPid }) =>
      agent === 'claude' && agentPid !== null ? ((await claudeSessionOf(agentPid))?.cwd ?? null) : null,
  );
  const terminalsEnding = own('the terminals', () => terminals.disposeAll());
  const awakeShells = new AwakeShells(
    (ids) => terminals.working(ids),
    new KeepAwake('Tarvik', 'Coding agents are working'),
  );
  own('the watch over working agents', () => awakeShells.set([]));
  const agentUsage = new AgentUsage(hostScript('usage-worker'));
  own('the reading of usage', () => agentUsage.stop());
  const worktreeAgent = new WorktreeAgentSwitch(desktop.folders.profile);
  const menuBar = new AgentsMenuBar(desktop, push);

  const daemons = new DaemonService(
    native,
    (state) => push(buildDaemons.onState, state),
    `${process.pid}-${Date.now()}`,
  );
  desktop.on('gone', () => daemons.watch(false));
  const tasks = createTasks(
    native,
    { push: (batch) => push(runs.onTaskBatch, batch), keepUp: async () => desktop.page?.keepUp() },
    (command, ended) => daemons.noteLaunch(command, ended),
  );
  const tasksEnding = own('the tasks', () => (tasks.runner.disposeAll(), tasks.stream.stop()), 4_000);
  own('the build daemons', () => daemons.stopForQuit(), 4_000, [terminalsEnding, tasksEnding]);
  const settings = new SharedSettings(desktop);
  own('the settings', () => settings.stop());
  const foreignMemory = new ForeignMemory(desktop);
  own("what another browser's page remembers", () => foreignMemory.written());
  const applePrograms = {
    simulatorHelper: SIMULATOR_HELPER,
    xcrun: '/usr/bin/xcrun',
    xcodeSelect: '/usr/bin/xcode-select',
    xcodebuild: '/usr/bin/xcodebuild',
  };
  const keptPath = join(desktop.folders.profile, 'emulators.json');
  const devices = new Devices(native, applePrograms, new JsonFile(keptPath, keptEmulators));
  void devices.adoptEmulators().catch(() => {});
  const deviceTargets = new DeviceTargets(devices, applePrograms);
  const inspector = new DeviceInspector((deviceId) => deviceTargets.inspectTarget(deviceId), applePrograms.xcrun);
  const { recordingsEnding, ...screens } = deviceScreens({
    desktop,
    push,
    own,
    deviceTargets,
    inspector,
    xcrun: applePrograms.xcrun,
  });
  const androidCli = new AndroidCli();
  const workspace = new WorkspaceService(native, devices);

  const linkedPictures = new LinkedPictures();
  const media = new MediaAddresses(() => desktop.mediaOrigin);
  const folderWatch = new FolderWatch(native, (changes) => {
    workspace.noteChanges(changes);
    push(documents.onFilesChanged, changes);
  });
  own('the folder watch', () => folderWatch.stop(), 4_000);
  const programs = new RepositoryPrograms({
    profile: desktop.folders.profile,
    message: (box) => desktop.dialogs.message(box),
    allowed: () => push(documents.onFilesChanged, { paths: [], bulk: true, count: 0 }),
  });
  const privately = join(desktop.folders.profile, 'private');
  keepPrivatelyIn(privately);
  // The core is loaded as a program of its own, which knows nothing of what was said here.
  prepareNative((core) => {
    core.keepPrivatelyIn(privately);
    core.gitAskForPrograms(programs);
    core.gitNameLocks({ mine: nameForAll, hasEnded: hasSurelyEnded });
    own('what is being staged', () => core.gitLocksEnd(), 15_000);
    core.keepGradleAnswers(gradleMemory(desktop.folders.profile));
  });
  const folderLists = new FolderLists(desktop.folders.profile);
  const folders = new OpenedFolders(native);
  const folder = new FolderOpener({
    native,
    folders,
    workspace,
    watch: folderWatch,
    lists: folderLists,
    entitle(title) {
      desktop.title = title;
      // The next page stands where this one does, no longer where the program was started.
      desktop.setFact('folder', null);
      desktop.setFact('open', workspace.rootPath);
      void proxy.projectChanged();
    },
  });

  const workspaceTasks = new WorkspaceTasks(workspace, devices, tasks.runner, () => folder.taskPrefix());
  const shownConsole = () => folder.taskPrefix() + RUN_SESSION_ID;
  const runService = new RunService({
    native,
    stream: tasks.stream,
    shownConsole,
    clear: (console) => tasks.clear(console),
    lookAgain: (target) => devices.lookAgain(target),
    bootTarget: (target) => devices.bootTarget(target),
    claimSimulator: (udid, booting) => devices.claimSimulator(udid, booting),
    progress: (progress) => tasks.progress(progress),
    readGradleAnswer: (projectRoot, output) => workspace.readGradleAnswer(projectRoot, output),
    xcodebuild: applePrograms.xcodebuild,
  });
  own('the run', () => runService.stop(), 4_000);

  const worktrees = new Worktrees({
    native,
    profile: desktop.folders.profile,
    tasks: {
      run: (id, program, args, cwd) => tasks.stream.run(id, program, args, { cwd, matchers: [] }),
      isRunning: (id) => tasks.stream.isRunning(id),
      endAll: (prefix) => {
        // Without its programs a run still waits for the app to start again, and is in the way of the next one.
        runService.cancel(prefix + RUN_SESSION_ID);
        return tasks.stream.endThoseOf(prefix);
      },
    },
    shells: terminals,
  });
  own('the worktrees', () => worktrees.quit());
  const github = gitHub({
    profile: desktop.folders.profile,
    keyring,
    repositoryOf: (git) => worktrees.repositoryOf(git),
    changedElsewhere: () => push(gitHubChannels.onAccounts),
  });
  own('the sign-in to GitHub', () => github.signIn.cancel());
  const removalQuestions = new RemovalQuestions(desktop);
  const worktreeNamer = new WorktreeNamer(agentProgram, join(desktop.folders.profile, 'naming'));
  own('the agent that names a worktree', () => worktreeNamer.cancel());

  const chats = chatServices({ desktop, push, own });

  const confirm = askDeveloper(desktop);
  const setup = new PlatformSetup({
    native,
    devices,
    confirm,
    isOpen: (folder) => workspace.rootPath === folder,
    showConsole: () => push(agents.onLedgraRequest),
    tools: {
      ...applePrograms,
      cli: androidCli,
      stream: tasks.stream,
      forgetToolchains: () => native().forgetToolchains(),
    },
  });
  const socketPath = mcpSocketPath(desktop.folders.profile);
  const agentLaunch = { command: process.execPath, args: [RELAY_SCRIPT, '--socket', socketPath] };

  const { proxy, proxyCertificate, proxyRoutes, endProxy } = debuggingProxy({
    desktop,
    push,
    keyring,
    devices,
    deviceTargets,
    xcrun: applePrograms.xcrun,
    folder: () => workspace.rootPath,
  });
  const chatFolder = () => chats.chatFolders.rootPath();
  const tools = agentTools({
    setup,
    devices,
    workspace,
    inspector,
    questions,
    runService,
    monitor: tasks.monitor,
    logs: tasks.logs,
    confirm,
    proxy,
    chatFolder,
    logConsole: (root) => native().gitWorktreeTaskPrefix(root) + RUN_SESSION_ID,
    openProxy() {
      if (desktop.page) push(agents.onProxyRequest);
      return desktop.page !== null;
    },
    openLedgra() {
      if (desktop.page) push(agents.onLedgraRequest);
      return desktop.page !== null;
    },
  });
  const hasAgentIn = async (folder: string) =>
    chats.chatFolders.isIn(basename(folder)) || (await terminals.workingIn(folder)).some(({ agent }) => agent !== '');
  const mcpBridge = new McpBridge({
    socketPath,
    version: desktop.version,
    call: (tool, args, caller) => tools[tool](args, caller),
    nearness: (agent) =>
      nearnessOf(agent, { workspace, chatFolder, hasAgentIn, hasStarted: (pid) => terminals.holds(pid) }),
    windowEnded: () => proxyRoutes.windowEnded(),
  });
  own("the agents' socket", () => mcpBridge.stop());
  const proxyEnding = own('the proxy', endProxy);
  // An emulator keeps the setting that leads it here.
  own('the emulators', () => devices.stopInsideEmulators(), 3_000, [proxyEnding, recordingsEnding]);

  const updates = new UpdateService({
    mac: thisMac,
    feed: updateFeed(),
    isForced: process.env['TARVIK_UPDATE_URL'] !== undefined,
    version: desktop.version,
    build: buildSettings.build,
    profile: desktop.folders.profile,
    home: desktop.folders.home,
    publish: (state) => push(update.onState, state),
    quit: () => desktop.quit({ closes: true }),
  });
  own('the update', () => updates.stop());

  return {
    desktop,
    updates,
    proxy,
    proxyCertificate,
    proxyRoutes,
    native,
    push,
    endings,
    questions,
    keyring,
    keeper,
    notes,
    terminals,
    awakeShells,
    agentUsage,
    planLimits: new LimitsReader(),
    worktreeAgent,
    menuBar,
    tasks,
    daemons,
    theme,
    sketch,
    settings,
    foreignMemory,
    devices,
    deviceTargets,
    inspector,
    ...screens,
    androidCli,
    workspace,
    linkedPictures,
    media,
    folderWatch,
    folderLists,
    programs,
    folder,
    folders,
    workspaceTasks,
    runService,
    worktrees,
    removalQuestions,
    worktreeNamer,
    ...chats,
    projectIcons: new ProjectIcons(inspectIcon),
    github,
    mcpBridge,
    socketPath,
    agentLaunch,
    tools,
    registration: new AgentRegistration(agentLaunch),
  };
}

export type Root = ReturnType<typeof buildRoot>;
