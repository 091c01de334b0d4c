import { channels, type TarvikBridge } from '../shared/channels.ts';
import type { Wire } from '../shared/wire.ts';
import { membersOver } from './members.ts';
import { mirrorsOver } from './mirrors.ts';
import { shellsOver } from './shells.ts';

/** The one object that a page sees of the rest of the program. */
export function tarvikOver(wire: Wire, platform: string): TarvikBridge {
  const members = membersOver(wire, channels);
  return {
    ...members,
    terminal: { ...members.terminal, ...shellsOver(wire) },
    deviceMirror: { ...members.deviceMirror, ...mirrorsOver(wire, members.deviceMirror) },
    platform,
  };
}
