import { interface as service } from '@jellybrick/dbus-next';

/** What a program offers others on the message bus: a class whose members are named with `configureMembers`. */
export class BusObject extends service.Interface {
  constructor(name: string) {
    super(name);
    // The library gives each object empty fields that hide what was named for its class.
    for (const members of ['$properties', '$methods', '$signals'] as const) if (!this[members]) delete this[members];
  }
}

export const readable = (signature: string) => ({ signature, access: 'read' as const });
