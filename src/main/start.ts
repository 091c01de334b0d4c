import type { Root } from './root.ts';

/** Brings the services up, in an order that matters: what a page may ask for is there before the page is. */
export async function start({ desktop }: Root): Promise<void> {
  desktop.channels.handle('app:about', () => ({ version: desktop.version }));
  await desktop.start();
  await desktop.open();
}
