import { join } from 'node:path';
import type { Desktop } from '../desktop/desktop.ts';
import { edit } from '../shared/channels/app.ts';
import { language } from '../shared/channels/language.ts';
import { runs } from '../shared/channels/runs.ts';
import { BUILD_OWNER } from '../shared/tasks.ts';
import { forgetRepository } from '../shared/git-config.ts';
import { LANGUAGE_INTELLIGENCE } from '../shared/language.ts';
import { registerChannels } from './channels/channels.ts';
import { serveMedia } from './media/media-server.ts';
import { applicationMenu } from './menu/application-menu.ts';
import { proveItself } from './proof.ts';
import { moveProxyFolder } from './proxy/move-proxy-folder.ts';
import { offerApplicationsFolder } from './updates/applications-folder.ts';
import { buildSettings } from './updates/build-settings.ts';
import { runningBundle, thisMac } from './updates/mac.ts';
import { UsageTelemetry } from './updates/usage-telemetry.ts';
import { attachQuit } from './quit.ts';
import { buildRoot, type Looks, type Root } from './root.ts';
import { applyGradlePolicy } from './tasks/gradle-policy.ts';

/**
 * Brings the services up, in an order that matters: what a page may ask for is there before the page is.
 * @param looks what the window began with
 * @param login the environment that a terminal would have is in use
 * @param folder opened in the window, instead of the one of the last time
 */
export async function start(desktop: Desktop, looks: Looks, login: Promise<void>, folder?: string): Promise<void> {
  const root = buildRoot(desktop, looks);
  attachQuit(root);
  const { folders, native, push, settings, tasks, runService, linkedPictures } = root;
  await Promise.all([settings.restore(), root.foreignMemory.restore(), root.keeper.start(), takeOverProxy(root)]);
  registerChannels(desktop.channels, root);
  void root.daemons.survey();
  desktop.on('opened', (page) => {
    if (page !== desktop.page) return;
    const { stream, monitor, recap } = tasks;
    push(runs.onTaskBatch, {
      ...recap.batch,
      running: stream.shownIds(),
      commits: stream.commits(),
      app: monitor.app,
    });
    // What the last page followed, nobody sees until this one asks for it.
    runService.detach();
  });
  desktop.menus = applicationMenu(desktop, (command) => push(edit.onCommand, command));
  // Whatever a page has us start shall find the tools that a terminal would. The window need not wait for that.
  const environment = login.then(() => {
    forgetRepository(process.env);
    applyGradlePolicy();
    process.env[BUILD_OWNER] = root.daemons.owner;
  });
  // What one types in the first seconds is kept as well.
  desktop.holdUntil(environment, (channel) => /^(?:keeper|settings):/.test(String(channel)));
  desktop.serveMedia(
    serveMedia({
      isAllowed: (path) => native().isAllowed(path) || linkedPictures.has(path),
      mimeOf: (path) => native().mediaFor(path)?.mime ?? null,
      readRevision: async (path, revision) => (await folders.git()).gitStoredFile(path, revision),
    }),
  );
  await useTestFolder(root);
  const first = folder || desktop.home?.root;
  if (first) desktop.setFact('folder', first);
  const opened = desktop.open();
  // The first page asks for both at once. While the browser gets ready there is time for them.
  try {
    native();
  } catch {
    // Whoever asks for it hears why.
  }
  void environment.then(() => desktop.quitting || root.terminals.prepare());
  await opened;
  await environment;
  if (!desktop.quitting && (await offerApplicationsFolder({ mac: thisMac, desktop, unasked: true }))) return;
  // Whoever quits this early, or instead of an answer, has had everything stopped: nothing would stop it again.
  if (desktop.quitting) return;
  root.updates.start();
  startTelemetry(root);
  tasks.stream.pump();
  void serveAgents(root);
  serveLanguages(root);
  void root.menuBar.start().catch((error) => console.warn('The agents have no status icon:', error));
  void proveItself(root);
}

/** The key of a root that nobody uses any more is nobody's business. */
async function takeOverProxy({ desktop, keyring, proxy }: Root): Promise<void> {
  const account = await moveProxyFolder(desktop.folders.profile);
  void proxy.recover().catch((error) => console.error('Tarvik could not put back what the proxy had changed:', error));
  if (account === null || process.env['TARVIK_SMOKE'] === '1') return;
  void keyring.delete('Tarvik Glimmet', account).catch(() => {});
}

/** Also the login shell may say that nothing is to be sent. */
function startTelemetry({ desktop, endings }: Root): void {
  const telemetry = new UsageTelemetry({
    appID: buildSettings.telemetry,
    packaged: runningBundle(thisMac) !== null,
    smoke: process.env['TARVIK_SMOKE'] === '1' || process.env['TARVIK_SHOT'] !== undefined,
    file: join(desktop.folders.profile, 'telemetry-installation-id'),
    version: desktop.version,
    disabled: process.env['TARVIK_TELEMETRY_DISABLED'] === '1',
  });
  endings.own('the daily signal', () => telemetry.stop());
  telemetry.start();
}

/** A run that proves something stands in the folder it was given, and knows no other. */
async function useTestFolder({ folderLists, native }: Root): Promise<void> {
  const folder = process.env['TARVIK_SMOKE_FOLDER'] ?? process.env['TARVIK_SHOT_FOLDER'];
  if (folder === undefined) return;
  await folderLists.begin(folder).catch(() => {});
  native().setRoots([folder]);
}

/** The program for one server may be named by the environment: "name=program". */
function serveLanguages({ native, endings, push }: Root): void {
  const [server, ...program] = (process.env['TARVIK_LSP_PROGRAM'] ?? '').split('=');
  try {
    if (server && program.length > 0) native().lspSetProgram(server, program.join('='), []);
  } catch (error) {
    console.error('TARVIK_LSP_PROGRAM was not usable:', error);
  }
  let isOver = !LANGUAGE_INTELLIGENCE;
  const telling = (async () => {
    while (!isOver) for (const event of (await native().lspNext(500)) ?? []) push(language.onEvent, event);
  })();
  endings.own(
    'the language servers',
    async () => {
      isOver = true;
      await telling.catch(() => {});
      await native().lspStopAll();
    },
    4_000,
  );
}

/** Agents reach whichever Tarvik came first, and through it the others. */
async function serveAgents({ mcpBridge, socketPath }: Root): Promise<void> {
  try {
    if (await mcpBridge.start()) return;
    console.warn(`Another Tarvik is answering agents on ${socketPath}`);
    await mcpBridge.follow();
  } catch (error) {
    console.error('Tarvik could not listen for agents:', error);
  }
}
