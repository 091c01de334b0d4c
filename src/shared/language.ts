/** Whether files are handed to language servers. Their part of the window waits behind it. */
export const LANGUAGE_INTELLIGENCE = false;

/** How the server of one language stands; `install` is the command that would bring a missing one. */
export type LanguageServerStatus = {
  languageId?: string;
  state: 'running' | 'starting' | 'missing' | 'stopped' | 'failed' | 'unsupported';
  name?: string;
  install?: string;
  /** One sentence. */
  reason?: string;
  /** It wants the whole text after each change. */
  fullSync?: boolean;
};
export type InstallChoice = 'install' | 'copy' | 'cancel';

/** Lines and characters are counted from 0. */
type TextPosition = { line: number; character: number };
export type TextRange = { start: TextPosition; end: TextPosition };
/** Without a range it is the whole text. */
export type TextChange = { text: string; range?: TextRange };

export type LanguageEvent =
  { kind: 'exited'; root: string; server: string } | { kind?: undefined; method: string; params: unknown };
