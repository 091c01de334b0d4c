import type { app, edit, menuBar, update, window } from '../../shared/channels/app.ts';
import type { Root } from '../root.ts';
import { type Handlers, notYet } from './handlers.ts';

export function appHandlers({ desktop }: Root): Handlers<typeof app> {
  return {
    openLink: notYet(undefined),
    about: () => ({ version: desktop.version, shell: '', browser: '', runtime: process.versions.node, updates: false }),
    tourAllowed: () => process.env['TARVIK_SMOKE'] !== '1',
    setTheme: notYet(undefined),
  };
}

export function updateHandlers(): Handlers<typeof update> {
  return {
    state: notYet({ kind: 'idle' }),
    check: notYet({ kind: 'unavailable' }),
    install: notYet(undefined),
    restart: notYet(undefined),
  };
}

export function editHandlers(): Handlers<typeof edit> {
  return { fallback: notYet(undefined) };
}

export function menuBarHandlers(): Handlers<typeof menuBar> {
  return { publish: notYet(undefined) };
}

export function windowHandlers(): Handlers<typeof window> {
  return { minimize: notYet(undefined), toggleMaximize: notYet(undefined), close: notYet(undefined) };
}
