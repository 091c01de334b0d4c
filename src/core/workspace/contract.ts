import type {
  BuildVariant,
  DetectedProject,
  EmulatorLaunch,
  RunTarget,
  Task,
  Toolchain,
} from '../../shared/workspace.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { GradleMemory } from './gradle-answers.ts';

export interface WorkspaceCore {
  detectWorkspace(root: string, depth: number): Promise<DetectedProject[]>; // both callers pass 2
  detectProjectAs(folder: string, providerId: 'android' | 'apple'): Promise<DetectedProject[]>; // first entry used; [] = none
  setWorkspace(projects: DetectedProject[]): void; // sync
  workspaceVariants(): Promise<BuildVariant[]>;
  readGradleAnswer(projectRoot: string, output: string): string[] | null; // sync; see GradleAnswers
  keepGradleAnswers(memory: GradleMemory): void; // sync; before anybody asks for variants
  doubtVariants(): void; // sync; a build file has changed: there may be more than Gradle has said
  isBuildPlugin(path: string): boolean; // sync; one that a project builds for its own build scripts
  setVariant(variant: BuildVariant | null): void; // sync
  workspaceTasks(): Promise<Task[]>;

  workspaceToolchains(): Promise<Toolchain[]>;
  toolchainInstallation(providerId: string): Promise<{ rootPath: string; tools: Record<string, string> } | null>;
  forgetToolchains(): void; // sync

  workspaceDevices(): Promise<RunTarget[]>; // platforms of the set projects
  runningDevices(): Promise<RunTarget[]>; // all that is up, any platform
  androidDeviceNow(target: RunTarget): Promise<RunTarget>; // by its own word; "unknown": it or adb does not answer
  androidEmulatorSerial(avdName: string): Promise<string | null>; // null: it does not run, or does not answer
  androidEmulatorLaunch(avdName: string): Promise<EmulatorLaunch | null>; // null: no emulator program
  stopEmulator(serial: string): Promise<Outcome>;
  bootSimulator(udid: string): Promise<Outcome>; // the Simulator app shows it
  bootSimulatorHidden(udid: string): Promise<Outcome>; // no Simulator window
  shutdownSimulator(udid: string): Promise<Outcome>;
}
