import { settings } from '../shared/channels/app.ts';
import { tameBrowser } from './browser-habits.ts';
import { shareSettings } from './settings.ts';
import { tarvikOver } from './tarvik.ts';
import { connect } from './wire.ts';

const { platform = '', window: kind } = document.documentElement.dataset;
// The dialogs have a connection of their own, and no menu.
if (kind === 'dialogs') tameBrowser({ mac: platform === 'darwin', shortcuts: () => [], choose() {}, openLink: null });
else {
  const wire = connect();
  shareSettings(document.documentElement.dataset, (changes) => wire.tell(settings.changed.channel, [changes]));
  Object.defineProperty(globalThis, 'tarvik', { value: tarvikOver(wire, platform), enumerable: true });
}
