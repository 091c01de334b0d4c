/** The program that streams the screens of Android emulators: their pictures are large, and go straight to the page. */
import type { Socket } from 'node:net';
import { factsOf } from '../../shared/picture-stream.ts';
import { serveMain } from '../main-process.ts';
import { EmulatorClient } from './emulator-client.ts';
import { EmulatorStream, type StreamInput } from './emulator-stream.ts';
import { endpointOf } from './registration.ts';

/** By mirror: where its page reads pictures, once it has opened that way. Until then they go on the line. */
const ways = new Map<string, Socket>();
const streams = new Map<string, EmulatorStream>();

serveMain({
  line(line, _channel, { mirrorId, pid }: { mirrorId: string; pid: number }) {
    const stream = new EmulatorStream(
      (message) => {
        const way = message.kind === 'frame' && ways.get(mirrorId);
        if (!way) return line.post(message);
        way.cork();
        way.write(factsOf(message));
        way.write(message.pixels);
        way.uncork();
      },
      // The page asks again for its device, and learns where that is by then.
      () => line.close(),
    );
    streams.set(mirrorId, stream);
    line.receive = (input) => stream.receive(input as StreamInput);
    line.closed = () => {
      stream.stop();
      streams.delete(mirrorId);
      ways.get(mirrorId)?.destroy();
    };
    void stream.connect(endpointOf(pid).then((endpoint) => endpoint && new EmulatorClient(endpoint)));
  },
  stream(way, _channel, { mirrorId }: { mirrorId: string }) {
    ways.set(mirrorId, way);
    way.on('close', () => {
      ways.delete(mirrorId);
      // The picture on its way will never be drawn: the next one goes on the line again.
      streams.get(mirrorId)?.receive({ kind: 'drawn' });
    });
  },
});

process.on('uncaughtException', (error) => console.error('The emulators’ host went on after a failure:', error));
