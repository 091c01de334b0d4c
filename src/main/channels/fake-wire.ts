import type { Asker, Channels, Page } from '../../desktop/channels.ts';
import type { Line, Wire } from '../../shared/wire.ts';

type Handler = (asker: Asker, ...args: unknown[]) => unknown;
type Receiver = (asker: Asker, ...args: unknown[]) => void;

/** A page and the main process in one program, for tests: what one side sends reaches the other as a copy. */
export function fakeWire() {
  const handlers = new Map<string, Handler>();
  const receivers = new Map<string, Receiver>();
  const listeners = new Map<string, Set<(...payload: unknown[]) => void>>();
  const lines = new Map<string, (line: Line, ...payload: unknown[]) => void>();

  const once = <T>(taken: Map<string, T>, channel: string, value: T) => {
    if (handlers.has(channel) || receivers.has(channel)) throw new Error(`"${channel}" is taken.`);
    taken.set(channel, value);
  };
  const channels: Channels = {
    handle: (channel, answer) => once(handlers, channel, answer),
    listen: (channel, receive) => once(receivers, channel, receive),
  };
  const page = {
    id: 1,
    gone: false,
    send: (channel: string, ...payload: unknown[]) => {
      for (const receive of listeners.get(channel) ?? []) receive(...structuredClone(payload));
    },
  } as unknown as Page;

  const wire: Wire = {
    request: async (channel, args, folder) => {
      try {
        return structuredClone(await handlers.get(channel)!({ page, folder }, ...structuredClone(args)));
      } catch (error) {
        throw new Error(`Error invoking remote method '${channel}': ${error}`);
      }
    },
    tell(channel, args) {
      receivers.get(channel)?.({ page }, ...structuredClone(args));
      return true;
    },
    listen: (channel, receive) => {
      const all = listeners.get(channel) ?? new Set();
      listeners.set(channel, all.add(receive));
      return () => void all.delete(receive);
    },
    listenForLines: (channel, receive) => {
      lines.set(channel, receive);
      return () => void lines.delete(channel);
    },
  };
  return { channels, wire, page, handlers, receivers, lines };
}
