import type { LanguageEvent, LanguageServerStatus, TextChange } from '../../shared/language.ts';

/** One server for each folder and language. Documents go by the address that `lspUriFor` gives them. */
export interface LanguageCore {
  lspUriFor(path: string): string;
  /** Another program serves the languages of that server from now on. */
  lspSetProgram(server: string, program: string, args: string[]): void;
  lspInstalled(languageId: string): Promise<boolean>;
  /** Starts the server where none runs. */
  lspEnsure(root: string, languageId: string): Promise<LanguageServerStatus>;
  /** These answer whether the server has taken it: false for a document that is not open there. */
  lspDidOpen(root: string, languageId: string, uri: string, version: number, text: string): Promise<boolean>;
  lspDidChange(
    root: string,
    languageId: string,
    uri: string,
    version: number,
    changes: readonly TextChange[],
  ): Promise<boolean>;
  lspDidSave(root: string, languageId: string, uri: string): Promise<boolean>;
  lspDidClose(root: string, languageId: string, uri: string): Promise<boolean>;
  /** Fails with the server's sentence. */
  lspRequest(root: string, languageId: string, method: string, params: unknown): Promise<unknown>;
  /** What servers told since the last call; null when nothing came in that time. */
  lspNext(ms: number): Promise<LanguageEvent[] | null>;
  lspStopAll(): Promise<void>;
}
