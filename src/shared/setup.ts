/** What this machine lacks to build and run a project. Messages are sentences for a coding agent. */

export type AndroidIssue = {
  code: 'sdk_dir' | 'licenses' | 'no_emulator' | 'no_sdk' | 'platform' | 'build_tools' | 'ndk' | 'platform_tools';
  message: string;
  packages: string[]; // "platforms/android-35"; [] when none helps
  sdkDir?: string; // sdk_dir: the path that sdk.dir should name
};
export type AndroidSetupReport = {
  gradleRoot: string | null; // the folder with the Gradle settings script; null: no Android project
  sdk: string | null; // the one that builds use
  sdkSource?: 'local.properties' | 'environment' | 'found';
  installTo: string;
  compileSdks: string[];
  unreadCompileSdks: number; // how many come from somewhere that cannot be read
  issues: AndroidIssue[];
};

export type ApplePlatform = 'iOS' | 'tvOS' | 'watchOS' | 'visionOS';
export type NewSimulator = { name: string; deviceType: string; runtime: string };
export type AppleIssue = {
  code: 'no_xcode' | 'no_simulator' | 'xcode_select' | 'licence' | 'runtime';
  message: string;
  command?: string; // what the developer must run before anything else can work
  download?: ApplePlatform; // its runtime is missing
  simulator?: NewSimulator | null; // the one to make; null when none can be made
};
export type AppleSetupReport = {
  root: string | null;
  container: string; // in it: a project, a workspace or "Package.swift"
  developerDir: string | null; // the selected Xcode
  platform: ApplePlatform | null; // null: a Mac app
  deploymentTarget: string | null;
  runtimes: string[];
  issues: AppleIssue[];
};

export type FlutterSetupReport = {
  flutterApp: boolean;
  flutter: string | null;
  version: string | null;
  issues: { message: string }[];
};
