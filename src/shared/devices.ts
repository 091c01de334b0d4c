import type { Outcome } from './outcome.ts';
import type { ProviderId } from './project-kinds.ts';
import type { RunTarget } from './workspace.ts';

export type DeviceInfo = {
  id: string; // the provider's id, a colon and the target's
  name: string;
  kind: RunTarget['kind'];
  state: RunTarget['state'];
  description?: string;
  providerId: RunTarget['providerId'];
  providerLabel: string;
  physical: boolean;
  startable: boolean;
  inside?: true; // shown inside the window, without one of its own
};

export type VariantInfo = {
  id: string;
  name: string;
  providerId: ProviderId;
  providerLabel: string;
  module?: string;
  buildType?: string;
  flavor?: string;
  scheme?: string;
  configuration?: string;
  /** Gradle has refused this name once, for it meant several. */
  ambiguous?: true;
  runnable: boolean;
};

export type EmulatorProfile = { id: string; label: string };

/** A saved screenshot and a small picture of it as a data address. */
export type Capture = Outcome<{ path: string; preview: string }>;

export type RecordingEnd = { deviceId: string } & Outcome<{ path: string }>;

export type MirrorStart = Outcome<{
  mirrorId: string;
  name: string;
  transport?: 'raw'; // frames come over a line of their own
  viewOnly?: true;
  liveTouch?: true;
}>;

export type MirrorEvent = { mirrorId: string } & (
  | { kind: 'video'; bytes: Uint8Array; settled?: true }
  | { kind: 'image'; bytes: Uint8Array }
  | { kind: 'frame'; width: number; height: number; takenAt: number; bytes: Uint8Array }
  | { kind: 'reset'; transport: 'video' | 'images' }
  | { kind: 'waiting'; lost?: true } // lost: nobody brings it back but the page
  | { kind: 'ended'; error?: string }
);

export type TouchPhase = 'down' | 'move' | 'up';
