/** How the server of one language stands; `install` is the command that would bring a missing one. */
export type LanguageServerStatus = {
  languageId?: string;
  state: 'running' | 'starting' | 'missing' | 'stopped' | 'failed' | 'unsupported';
  name?: string;
  install?: string;
  reason?: string;
  fullSync?: boolean;
};
export type InstallChoice = 'install' | 'copy' | 'cancel';
