import type { AndroidSetupReport, AppleSetupReport, FlutterSetupReport } from '../../shared/setup.ts';

/** Each reads anew: a fix may have gone before. */
export interface SetupCore {
  androidSetup(root: string): Promise<AndroidSetupReport>;
  appleSetup(root: string): Promise<AppleSetupReport>;
  flutterSetup(root: string): Promise<FlutterSetupReport>;
}
