import { settings } from '../shared/channels/app.ts';
import type { SettingChanges } from '../shared/settings.ts';
import { tameBrowser } from './browser-habits.ts';
import { rememberElsewhere } from './foreign-storage.ts';
import { shareSettings } from './settings.ts';
import { tarvikOver } from './tarvik.ts';
import { connect } from './wire.ts';

const { platform = '', window: kind } = document.documentElement.dataset;
// The dialogs have a connection of their own, and no menu.
if (kind === 'dialogs') tameBrowser({ mac: platform === 'darwin', shortcuts: () => [], choose() {}, openLink: null });
else {
  const wire = connect();
  const { dataset } = document.documentElement;
  const tellSettings = (changes: SettingChanges) => wire.tell(settings.changed.channel, [changes]);
  if (kind === 'own') shareSettings(dataset, tellSettings);
  else
    rememberElsewhere(dataset, {
      settings: tellSettings,
      memory: (changes) => wire.tell(settings.remembered.channel, [changes]),
    });
  Object.defineProperty(globalThis, 'tarvik', { value: tarvikOver(wire, platform), enumerable: true });
}
