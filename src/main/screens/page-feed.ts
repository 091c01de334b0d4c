import type { Page } from '../../desktop/channels.ts';
import { deviceMirror } from '../../shared/channels/devices.ts';
import type { Tell } from './android-mirror.ts';

/** After so many bytes a page is asked whether it has heard them, and so far it may be behind. */
const STEP = 2 ** 20;
const FAR_BEHIND = 8 * STEP;

/** Tells a page of one mirror. A page that does not keep up loses pictures; what it has not heard takes no memory. */
export function pageFeed(page: Page, mirrorId: string, refresh: () => void): Tell {
  let [sent, asked, heard] = [0, 0, 0];
  let leftOut = false;
  const ask = async () => {
    const upTo = (asked = sent);
    await page.keepUp();
    heard = Math.max(heard, upTo);
    if (!leftOut || page.gone) return;
    leftOut = false;
    refresh();
  };
  return (event) => {
    if (page.gone) return;
    if (event.kind === 'video') {
      leftOut ||= sent - heard > FAR_BEHIND;
      if (leftOut) return;
      sent += event.bytes.length;
      if (sent - asked > STEP) void ask();
    }
    page.send(deviceMirror.onEvent.channel, { ...event, mirrorId });
  };
}
