export type UpdateState =
  | { kind: 'idle' }
  | { kind: 'available' | 'installing' | 'ready'; version: string }
  | { kind: 'downloading'; version: string; progress: number }
  | { kind: 'failed'; version: string; reason: string };

export type UpdateCheck =
  { kind: 'unavailable' | 'current' } | { kind: 'available'; version: string } | { kind: 'failed'; reason: string };

export type About = { version: string; shell: string; browser: string; runtime: string; updates: boolean };
