/** The program that streams the screens of Android emulators: their pictures are large, and go straight to the page. */
import { serveMain } from '../main-process.ts';
import { EmulatorClient } from './emulator-client.ts';
import { EmulatorStream, type StreamInput } from './emulator-stream.ts';
import { findEndpoint } from './registration.ts';

serveMain({
  line(line, _channel, { serial }: { serial: string }) {
    const stream = new EmulatorStream(
      (message) => line.post(message),
      async () => {
        const endpoint = await findEndpoint(serial);
        return endpoint && new EmulatorClient(endpoint);
      },
    );
    line.receive = (input) => stream.receive(input as StreamInput);
    line.closed = () => stream.stop();
    void stream.connect();
  },
});

process.on('uncaughtException', (error) => console.error('The emulators’ host went on after a failure:', error));
