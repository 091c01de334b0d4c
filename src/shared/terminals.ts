/** A shell as it was started; the folder does not follow a `cd` typed into it. */
export type TerminalSession = { id: string; title: string; cwd: string };

/** What runs in a live shell: the foreground process's name and, when a coding agent runs, its id and process. */
export type TerminalActivity = {
  id: string;
  command: string;
  /** A shell reads what is typed: this one, or one that was started in it. */
  atPrompt: boolean;
  /**
   * What waits for whoever types: a prompt that came after the last line, or something that takes a key, as a question in
   * the files that a shell begins with. "unsure": one of the two.
   */
  awaits: 'line' | 'key' | 'unsure' | null;
  /** What would be lost with it, by name, be it in front, suspended or in the background; null where nothing would. */
  atWork: string | null;
  agent: string;
  agentPid: number | null;
  /** What is typed goes to the agent: one that was suspended has given the terminal back to its shell. */
  agentReads: boolean;
  /** Where what runs in it works now; null where nothing tells, and then that is where the shell was started. */
  folder: string | null;
  /** That folder has been removed. */
  isStranded: boolean;
  /** Gradle builds in it, whoever had it do so. */
  builds: boolean;
};

/** The visible rows as plain text, trailing blanks removed; no columns and no lines when there is no screen. */
export type TerminalScreen = { cols: number; lines: string[]; title?: string };

/** The text that rebuilds a shell's screen in a terminal of this size, whatever that showed before. */
export type TerminalSnapshot = { cols: number; rows: number; data: string };

/** What the page draws with, as `#rrggbb`: programs may ask for it, also in a shell that no page shows. */
export type TerminalColors = { foreground: string; background: string; cursor: string; ansi: string[] };

export const noScreen = (): TerminalScreen => ({ cols: 0, lines: [] });

/** What the page says to the terminal host on their direct line. */
export type ToTerminalHost =
  | { kind: 'write'; id: string; data: string }
  /** The one text for a shell at its prompt, the other for a program that runs in it. */
  | { kind: 'writeToReader'; id: string; shell: string; program: string; token: number }
  | { kind: 'resize'; id: string; cols: number; rows: number }
  /** The page's terminal has parsed so many characters; `reading`: somebody looks at more than the newest lines. */
  | { kind: 'parsed'; id: string; characters: number; reading: boolean }
  /** Forgets the lines above the prompt. */
  | { kind: 'clear'; id: string }
  | { kind: 'colors'; colors: TerminalColors }
  | { kind: 'attach'; id: string }
  | { kind: 'detach'; id: string }
  | { kind: 'screen'; id: string; token: number };

/** What the terminal host says to the page. Of shells that no page shows, only how much they printed. */
export type FromTerminalHost =
  | { kind: 'data'; batch: { id: string; data: string }[]; quiet: [id: string, characters: number][] }
  | { kind: 'snapshot'; id: string; snapshot: TerminalSnapshot }
  | { kind: 'screen'; token: number; screen: TerminalScreen }
  | { kind: 'reader'; token: number; isShell: boolean }
  | { kind: 'exit'; id: string; code: number };
