import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** Without a session there is no bus to look for: the library would start one. */
export function addressOfBus(): string | null {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder } = process.env;
  if (address) return address;
  return folder && existsSync(join(folder, 'bus')) ? `unix:path=${join(folder, 'bus')}` : null;
}
