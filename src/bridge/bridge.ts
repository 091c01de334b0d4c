import { tameBrowser } from './browser-habits.ts';
import { tarvikOver } from './tarvik.ts';
import { connect } from './wire.ts';

const { platform = '', window: kind } = document.documentElement.dataset;
// The dialogs have a connection of their own, and no menu.
if (kind === 'dialogs') tameBrowser({ mac: platform === 'darwin', shortcuts: () => [], choose() {}, openLink: null });
else Object.defineProperty(globalThis, 'tarvik', { value: tarvikOver(connect(), platform), enumerable: true });
