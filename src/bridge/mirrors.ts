import { deviceMirror, MIRROR_LINE } from '../shared/channels/devices.ts';
import type { TarvikBridge } from '../shared/channels.ts';
import type { MirrorEvent } from '../shared/devices.ts';
import { type Picture, readPictures } from '../shared/picture-stream.ts';
import type { Line, Wire } from '../shared/wire.ts';

/** The page's names of keys, and those that an emulator's control takes. */
const EMULATOR_KEYS: Record<string, string> = {
  back: 'GoBack',
  home: 'GoHome',
  recents: 'AppSwitch',
  power: 'Power',
  wake: 'WakeUp',
  menu: 'ContextMenu',
  'volume-up': 'AudioVolumeUp',
  'volume-down': 'AudioVolumeDown',
  enter: 'Enter',
  delete: 'Backspace',
  tab: 'Tab',
  escape: 'Escape',
  up: 'ArrowUp',
  down: 'ArrowDown',
  left: 'ArrowLeft',
  right: 'ArrowRight',
};

type Frame = Extract<MirrorEvent, { kind: 'frame' }>;
interface Stream {
  line: Line;
  /** Reads the pictures that do not come on the line. */
  reader: AbortController;
  last: Frame | null;
}
type Mirrors = Pick<
  TarvikBridge['deviceMirror'],
  'start' | 'stop' | 'refresh' | 'touch' | 'scroll' | 'key' | 'text' | 'size' | 'rotate' | 'onEvent'
>;

/** How long (ms) a mirror's line may be on its way. */
const LINE_LIMIT = 5_000;
/** Mirrors that read their pictures from a stream: a browser opens six connections, and the page needs some. */
const MOST_STREAMS = 3;

/** A device's own window may be shared in a call while it is hidden here. */
const nobodySees = () => document.hidden && location.pathname === '/';

async function readFrom(address: string, reader: AbortController, show: (picture: Picture) => void): Promise<void> {
  try {
    const { ok, body } = await fetch(address, { signal: reader.signal });
    if (ok && body) await readPictures(body, show);
  } catch {
    reader.abort();
  }
}

/** Mirrors whose frames and input have a line of their own; all others are served on the channels. */
export function mirrorsOver(wire: Wire, channels: TarvikBridge['deviceMirror']): Mirrors {
  const streams = new Map<string, Stream>();
  let reading = 0;
  const listeners = new Set<(event: MirrorEvent) => void>();
  /** Mirrors that were answered before their line was there: who waits for it, and for which nobody waits any more. */
  const awaited = new Map<string, () => void>();
  const givenUp = new Set<string>();
  const tell = (event: MirrorEvent) => {
    for (const listener of listeners) listener(event);
  };

  wire.listenForLines(MIRROR_LINE, (line, payload) => {
    const { mirrorId, pictures } = payload as { mirrorId: string; pictures: string };
    if (givenUp.delete(mirrorId)) return line.close();
    const reader = new AbortController();
    const stream: Stream = { line, reader, last: null };
    streams.set(mirrorId, stream);
    const show = ({ width, height, takenAt, pixels }: Picture) => {
      if (streams.get(mirrorId) !== stream) return;
      // The host sends the next frame only now, so that a slow page never falls behind. It comes while this one is drawn.
      const goOn = () => streams.get(mirrorId) === stream && line.post({ kind: 'drawn' });
      if (nobodySees()) document.addEventListener('visibilitychange', goOn, { once: true });
      else goOn();
      stream.last = { kind: 'frame', mirrorId, width, height, takenAt, bytes: pixels };
      tell(stream.last);
    };
    if (reading < MOST_STREAMS) {
      reading++;
      // Without it they come on the line.
      void readFrom(pictures, reader, show).finally(() => reading--);
    }
    line.receive = (picture) => show(picture as Picture);
    line.closed = () => {
      reader.abort();
      if (streams.get(mirrorId) !== stream) return;
      streams.delete(mirrorId);
      tell({ kind: 'waiting', mirrorId, lost: true });
    };
    awaited.get(mirrorId)?.();
  });

  const lineOf = (mirrorId: string) =>
    new Promise<boolean>((resolve) => {
      const settle = (there: boolean) => {
        clearTimeout(timer);
        awaited.delete(mirrorId);
        resolve(there);
      };
      const timer = setTimeout(() => (givenUp.add(mirrorId), settle(false)), LINE_LIMIT);
      awaited.set(mirrorId, () => settle(true));
    });

  /** Sends input on the mirror's line, or, when it has none, the way given. */
  const input = (mirrorId: string, message: object, otherwise?: () => void) => {
    const stream = streams.get(mirrorId);
    if (stream) stream.line.post(message);
    else otherwise?.();
  };

  return {
    /** Whoever has the answer can send at once. */
    async start(deviceId) {
      const started = await channels.start(deviceId);
      if (!started.ok || started.transport !== 'raw' || streams.has(started.mirrorId)) return started;
      const isThere = await lineOf(started.mirrorId);
      return isThere ? started : { ok: false, error: `${started.name} is not sending its screen.` };
    },
    key: (id, key) => input(id, { kind: 'key', key: EMULATOR_KEYS[key] }, () => channels.key(id, key)),
    text: (id, text) => input(id, { kind: 'text', text }, () => channels.text(id, text)),
    touch: (id, x, y, phase) => input(id, { kind: 'touch', x, y, phase }, () => channels.touch(id, x, y, phase)),
    scroll: (id, x, y, dy) => input(id, { kind: 'scroll', x, y, dy }, () => channels.scroll(id, x, y, dy)),
    size: (id, width, height) => input(id, { kind: 'size', width, height }),
    rotate: (id, turn) => input(id, { kind: 'rotate', turn }),
    refresh: (id) => {
      if (!streams.has(id)) channels.refresh(id);
    },
    stop: (id) => {
      const stream = streams.get(id);
      streams.delete(id);
      stream?.reader.abort();
      stream?.line.close();
      channels.stop(id);
    },
    onEvent: (listener) => {
      const unsubscribe = wire.listen(deviceMirror.onEvent.channel, (event) => listener(event as MirrorEvent));
      listeners.add(listener);
      // The first frame may have come before anybody knew the mirror's name.
      for (const { last } of streams.values()) if (last) listener(last);
      return () => {
        unsubscribe();
        listeners.delete(listener);
      };
    },
  };
}
