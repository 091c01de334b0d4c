import type { Outcome } from '../outcome.ts';
import type {
  TerminalActivity,
  TerminalColors,
  TerminalScreen,
  TerminalSession,
  TerminalSnapshot,
} from '../terminals.ts';
import { direct, event, message, request } from './kinds.ts';

type Unsubscribe = () => void;

export const terminal = {
  create: request<(cwd?: string | null, title?: string) => Outcome<{ session: TerminalSession }>>('terminal:create'),
  list: request<() => TerminalSession[]>('terminal:list'),
  activity: request<() => TerminalActivity[]>('terminal:activity'),
  kill: message<(id: string) => void>('terminal:kill'),
  /** Ends shells, and is done when nothing that ran in them is left. */
  end: request<(ids: string[]) => void>('terminal:end'),
  /** The process that ran all shells has died, and they with it; each has ended by then. */
  onLost: event<() => void>('terminal:lost'),
  onQuitting: event<() => void>('app:quitting'),

  write: direct<(id: string, data: string) => void>(),
  /**
   * Writes the one text to a shell at its prompt, the other to a program that runs in it; answers whether it was the
   * shell. Who reads is looked up at that moment, and what is written before and after keeps its order.
   */
  writeToReader: direct<(id: string, shell: string, program: string) => Promise<boolean>>(),
  resize: direct<(id: string, cols: number, rows: number) => void>(),
  /**
   * Tells how many characters of a shell's output the page has dealt with. One that falls far behind gets pictures
   * of the screen in place of every line, except while somebody is reading.
   */
  parsed: direct<(id: string, characters: number, reading: boolean) => void>(),
  clear: direct<(id: string) => void>(),
  colors: direct<(colors: TerminalColors) => void>(),
  attach: direct<(id: string) => void>(),
  detach: direct<(id: string) => void>(),
  screen: direct<(id: string) => Promise<TerminalScreen>>(),
  onData: direct<(listener: (id: string, data: string) => void) => Unsubscribe>(),
  onExit: direct<(listener: (id: string, code: number) => void) => Unsubscribe>(),
  onSnapshot: direct<(listener: (id: string, snapshot: TerminalSnapshot) => void) => Unsubscribe>(),
  /** How many characters a shell printed that this page is not attached to. */
  onQuiet: direct<(listener: (id: string, characters: number) => void) => Unsubscribe>(),
};

/** How a page comes to its line to the terminal host, and learns of shells that were lost with a host. */
export const terminalLine = {
  connect: message<() => void>('terminal:connect'),
  lost: event<(exit: { id: string; code: number }) => void>('terminal:exit'),
};
export const TERMINAL_LINE = 'terminal:port';
