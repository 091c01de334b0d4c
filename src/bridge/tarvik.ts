import { channels, type TarvikBridge } from '../shared/channels.ts';
import type { Wire } from '../shared/wire.ts';
import { membersOver } from './members.ts';
import { mirrorsOver } from './mirrors.ts';
import { shellsOver } from './shells.ts';

/** The one object that a page sees of the rest of the program. */
export function tarvikOver(wire: Wire, platform: string): TarvikBridge {
  const members = membersOver(wire, channels);
  const [shells, mirrors] = [shellsOver(wire), mirrorsOver(wire, members.deviceMirror)];
  const folders = new Map<string, TarvikBridge>();

  const at = (folder: string): TarvikBridge => {
    const known = folders.get(folder);
    if (known) return known;
    const made = over({ ...wire, request: (channel, args) => wire.request(channel, args, folder) });
    folders.set(folder, made);
    return made;
  };
  const over = (here: Wire): TarvikBridge => {
    const own = here === wire ? members : membersOver(here, channels);
    return {
      ...own,
      terminal: { ...own.terminal, ...shells },
      deviceMirror: { ...own.deviceMirror, ...mirrors },
      at,
      platform,
    };
  };
  return over(wire);
}
