/** The worker thread that keeps the screens of a few shells. */
import { parentPort } from 'node:worker_threads';
import { noScreen } from '../../shared/terminals.ts';
import type { FromMirrorWorker, ToMirrorWorker } from './mirror-messages.ts';
import { Mirror } from './mirror.ts';

const port = parentPort!;
const mirrors = new Map<string, Mirror>();
const tell = (message: FromMirrorWorker) => port.postMessage(message);

port.on('message', (message: ToMirrorWorker) => void hear(message));

async function hear(message: ToMirrorWorker): Promise<void> {
  const { id } = message;
  const mirror = mirrors.get(id);
  switch (message.kind) {
    case 'create':
      mirrors.set(
        id,
        new Mirror(message.cols, message.rows, {
          reply: (data) => tell({ kind: 'reply', id, data }),
          parsed: (chars) => tell({ kind: 'parsed', id, chars }),
          // The host counts what it sent and what was parsed, and stops the shell itself.
          flow: () => {},
        }),
      );
      break;
    case 'write':
      mirror?.write(message.data);
      break;
    case 'resize':
      mirror?.resize(message.cols, message.rows);
      break;
    case 'snapshot':
      tell({
        kind: 'snapshot',
        id,
        token: message.token,
        snapshot:
          (await mirror?.snapshot((screen) => tell({ kind: 'first', id, token: message.token, screen }))) ?? null,
      });
      break;
    case 'picture':
      tell({ kind: 'snapshot', id, token: message.token, snapshot: (await mirror?.picture()) ?? null });
      break;
    case 'screen':
      tell({ kind: 'screen', id, token: message.token, screen: (await mirror?.screen()) ?? noScreen() });
      break;
    case 'colors':
      mirror?.colors(message.colors);
      break;
    case 'clear':
      mirror?.clear();
      break;
    case 'release':
      mirror?.release();
      break;
    case 'dispose':
      mirror?.dispose();
      mirrors.delete(id);
  }
}
