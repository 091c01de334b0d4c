import type { language } from '../../shared/channels/language.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { Root } from '../root.ts';
import { absolutePath, textOf } from './arguments.ts';
import type { Handlers } from './handlers.ts';

/** Servers are asked about the folder that the page names; without one none is reached. */
export function languageHandlers({ native, desktop }: Root): Handlers<typeof language> {
  const uriOf = (path: unknown) => {
    const file = absolutePath(path);
    if (file === null) throw new Error('A document has an absolute path.');
    return native().lspUriFor(file);
  };
  /** The page sends plain paths. */
  const withUri = (params: unknown) => {
    const asked = isRecord(params) ? params['textDocument'] : undefined;
    if (!isRecord(asked) || typeof asked['uri'] !== 'string' || asked['uri'].includes('://')) return params;
    return { ...(params as object), textDocument: { ...asked, uri: uriOf(asked['uri']) } };
  };
  return {
    installed: (languageId: unknown) => native().lspInstalled(textOf(languageId) ?? ''),
    async ensure(languageId) {
      const root = absolutePath(this.folder);
      return root === null ? { state: 'unsupported' } : native().lspEnsure(root, languageId);
    },
    async offerInstall(name: unknown, command: unknown) {
      if (!desktop.page) return 'cancel';
      const box = {
        message: `Install ${textOf(name) ?? ''}?`,
        detail: 'Tarvik will open a terminal and run this. The server starts on its own once the install finishes.',
        quotes: [{ text: textOf(command) ?? '' }],
        buttons: ['Install in Terminal', 'Copy Command', 'Cancel'],
        standard: 0,
        cancel: 2,
      };
      return (['install', 'copy'] as const)[await desktop.dialogs.message(box)] ?? 'cancel';
    },
    async didOpen(languageId, path, version, text) {
      const root = absolutePath(this.folder);
      return root !== null && native().lspDidOpen(root, languageId, uriOf(path), version, text);
    },
    async didChange(languageId, path, version, changes) {
      const root = absolutePath(this.folder);
      if (root === null) return false;
      // Whoever types on while a server goes is not interrupted.
      return native()
        .lspDidChange(root, languageId, uriOf(path), version, changes)
        .catch(() => false);
    },
    async didSave(languageId, path) {
      const root = absolutePath(this.folder);
      return root !== null && native().lspDidSave(root, languageId, uriOf(path));
    },
    async didClose(languageId, path) {
      const root = absolutePath(this.folder);
      return root !== null && native().lspDidClose(root, languageId, uriOf(path));
    },
    async request(languageId, method, params) {
      const root = absolutePath(this.folder);
      return root === null ? null : native().lspRequest(root, languageId, method, withUri(params));
    },
  };
}
