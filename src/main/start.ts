import { edit } from '../shared/channels/app.ts';
import { registerChannels } from './channels/channels.ts';
import { applicationMenu } from './menu/application-menu.ts';
import { proveItself } from './proof.ts';
import type { Root } from './root.ts';

/** Brings the services up, in an order that matters: what a page may ask for is there before the page is. */
export async function start(root: Root): Promise<void> {
  const { desktop, push, tasks, theme } = root;
  theme.restore();
  registerChannels(desktop.channels, root);
  desktop.menus = applicationMenu(desktop, (command) => push(edit.onCommand, command));
  await desktop.start();
  tasks.stream.pump();
  await desktop.open();
  void proveItself(root);
}
