import { dirname } from 'node:path';
import type { ProviderId } from '../../shared/project-kinds.ts';
import type { BuildVariant, DetectedProject } from '../../shared/workspace.ts';
import { checkoutFolder } from '../git/checkout-folder.ts';
import { AndroidDevices } from './android-devices.ts';
import { androidVariants } from './android-variants.ts';
import { appleDevices, bootSimulator, shutdownSimulator } from './apple-devices.ts';
import { appleVariants } from './apple-variants.ts';
import type { WorkspaceCore } from './contract.ts';
import { detectOne, detectProjects } from './detection.ts';
import { tasksOf } from './project-tasks.ts';
import { GradleAnswers } from './gradle-answers.ts';
import { Toolchains } from './toolchains.ts';

const toolchains = new Toolchains();
const android = new AndroidDevices();
const answers = new GradleAnswers();
let root = '/';
let projects: DetectedProject[] = [];
let variant: BuildVariant | null = null;

const builds = (project: DetectedProject, provider: ProviderId) =>
  project.matches.some((match) => match.providerId === provider);
const adb = async () => (await toolchains.installation('android'))?.tools['adb'];

export const workspace: WorkspaceCore = {
  detectWorkspace(folder, depth) {
    root = folder;
    return detectProjects(folder, depth);
  },
  detectProjectAs: (folder, provider) => detectOne(root, folder, provider),
  setWorkspace(set) {
    projects = set;
  },
  keepGradleAnswers: (memory) => answers.keepIn(memory),
  async workspaceVariants() {
    await answers.recalled;
    const lists = projects.flatMap((project) => [
      builds(project, 'android') ? androidVariants(project, answers) : [],
      builds(project, 'apple') ? appleVariants(project) : [],
    ]);
    return (await Promise.all(lists)).flat();
  },
  readGradleAnswer: (folder, output) => answers.learn(folder, output),
  doubtVariants: () => answers.doubt(),
  isBuildPlugin: (path) => answers.isPlugin(path),
  setVariant(chosen) {
    variant = chosen;
  },
  async workspaceTasks() {
    const checkout = checkoutFolder(root) ?? root;
    return (await Promise.all(projects.map((project) => tasksOf(checkout, project, variant)))).flat();
  },

  workspaceToolchains: () => toolchains.list(),
  toolchainInstallation: (provider) => toolchains.installation(provider),
  forgetToolchains: () => toolchains.forget(),

  async workspaceDevices() {
    const wanted = (provider: ProviderId) => projects.some((project) => builds(project, provider));
    const lists = [wanted('android') ? android.all(await adb()) : [], wanted('apple') ? appleDevices(false) : []];
    return (await Promise.all(lists)).flat();
  },
  async runningDevices() {
    return (await Promise.all([android.running(await adb()), appleDevices(true)])).flat();
  },
  androidDeviceNow: async (target) => android.now(await adb(), target),
  androidEmulatorSerial: async (avdName) => android.serialOf(await adb(), avdName),
  async androidEmulatorLaunch(avdName) {
    const emulator = (await toolchains.installation('android'))?.tools['emulator'];
    return emulator ? { command: emulator, args: ['-avd', avdName], cwd: dirname(emulator) } : null;
  },
  stopEmulator: async (serial) => android.stop(await adb(), serial),
  bootSimulator: (udid) => bootSimulator(udid, true),
  bootSimulatorHidden: (udid) => bootSimulator(udid, false),
  shutdownSimulator,
};
