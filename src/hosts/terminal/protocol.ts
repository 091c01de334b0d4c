import type { TerminalActivity } from '../../shared/terminals.ts';
import type { Created } from './terminal-service.ts';

/** What the main process asks of the terminal host; an answer carries the question's number. */
export type MainToHost =
  | { kind: 'create'; seq: number; cwd: string; title?: string }
  /** @param surely also tell the folders that take long to find out */
  | { kind: 'activity'; seq: number; surely: boolean }
  | { kind: 'working'; seq: number; ids: string[] }
  | { kind: 'end'; seq: number; ids: string[] }
  | { kind: 'kill'; id: string }
  /** Ends every shell; nothing is started in this host any more. */
  | { kind: 'dispose'; seq: number };

export type HostToMain =
  | { kind: 'created'; seq: number; result: Created }
  | { kind: 'activity'; seq: number; result: TerminalActivity[] }
  | { kind: 'working'; seq: number; result: boolean }
  | { kind: 'ended'; seq: number }
  | { kind: 'exit'; id: string; code: number }
  /** Of a shell: also of one that nobody asks for any more and that has not ended yet. */
  | { kind: 'process'; pid: number; runs: boolean };
