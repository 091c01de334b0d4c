import type { ProviderId } from './project-kinds.ts';

export type DetectedProject = {
  id: string;
  name: string;
  rootPath: string;
  primary: { providerId: ProviderId; confidence: number; markers: string[] };
  matches: { providerId: ProviderId }[]; // the primary one among them
};
export type BuildVariant = {
  id: string;
  name: string;
  providerId: 'android' | 'apple';
  runnable: boolean; // library module: false
  module?: string;
  buildType?: string;
  flavor?: string; // Android
  scheme?: string;
  configuration?: string; // Apple
  ambiguous?: true; // Gradle has refused this name once, for it meant several
  metadata?: {
    projectRoot?: string; // of several projects, the one that it builds
    variantName?: string; // Gradle's name, "paidRelease"
    moduleDirectory?: string; // relative to the project root, "" allowed
    modulePath?: string; // Gradle's path of one module among several, ":feature:home"
    applicationId?: string;
    container?: string[]; // xcodebuild arguments naming project or workspace
  };
};
export type Task = {
  id: string;
  name: string;
  description?: string;
  group: 'build' | 'run' | 'test' | 'clean' | 'other';
  providerId: ProviderId;
  cwd: string;
  command: string;
  args: string[];
  env?: Record<string, string>;
  problemMatchers?: string[]; // matcher names; none = every matcher
};
export type Toolchain = { providerId: ProviderId; name: string; version?: string; rootPath: string };
export type RunTarget = {
  providerId: 'android' | 'apple';
  id: string;
  kind: 'device' | 'emulator' | 'simulator'; // device = real hardware
  state: 'online' | 'booting' | 'offline' | 'unknown';
  name: string;
  description?: string; // Apple: begins "iOS ", "iPadOS ", "watchOS ", "tvOS ", "visionOS "
  metadata?: {
    serial?: string; // adb serial, only while running
    refusal?: string; // why adb has no access to a phone
    avdName?: string;
    udid?: string;
    platform?: string; // "iOS"
  };
};
export type EmulatorLaunch = { command: string; args: string[]; cwd: string };
