import type { InstallChoice, LanguageEvent, LanguageServerStatus, TextChange } from '../language.ts';
import { event, request } from './kinds.ts';

/** Documents are named by their file path; only the main process knows what a language server calls them. */
export const language = {
  ensure: request<(languageId: string) => LanguageServerStatus>('lsp:ensure'),
  installed: request<(languageId: string) => boolean>('lsp:installed'),
  offerInstall: request<(name: string, command: string) => InstallChoice>('lsp:offerInstall'),
  didOpen: request<(languageId: string, filePath: string, version: number, text: string) => boolean>('lsp:didOpen'),
  didChange:
    request<(languageId: string, filePath: string, version: number, changes: readonly TextChange[]) => boolean>(
      'lsp:didChange',
    ),
  didSave: request<(languageId: string, filePath: string) => boolean>('lsp:didSave'),
  didClose: request<(languageId: string, filePath: string) => boolean>('lsp:didClose'),
  request: request<(languageId: string, method: string, params: unknown) => unknown>('lsp:request'),
  onEvent: event<(event: LanguageEvent) => void>('lsp:event'),
};
