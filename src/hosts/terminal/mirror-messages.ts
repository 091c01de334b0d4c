import type { TerminalColors, TerminalScreen, TerminalSnapshot } from '../../shared/terminals.ts';

export type ToMirrorWorker =
  | { kind: 'create' | 'resize'; id: string; cols: number; rows: number }
  | { kind: 'write'; id: string; data: string }
  | { kind: 'snapshot' | 'picture' | 'screen'; id: string; token: number }
  | { kind: 'colors'; id: string; colors: TerminalColors }
  | { kind: 'clear' | 'release' | 'dispose'; id: string };

export type FromMirrorWorker =
  | { kind: 'reply'; id: string; data: string }
  | { kind: 'parsed'; id: string; chars: number }
  | { kind: 'first'; id: string; token: number; screen: TerminalSnapshot }
  | { kind: 'snapshot'; id: string; token: number; snapshot: TerminalSnapshot | null }
  | { kind: 'screen'; id: string; token: number; screen: TerminalScreen };
