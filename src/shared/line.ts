import { type Frame, pack, Unpacker } from './packing.ts';
import type { Line } from './wire.ts';

/** What both the browser's sockets and those of Node.js offer. */
interface SocketLike {
  binaryType: string;
  readonly readyState: number;
  send(data: Frame): void;
  close(): void;
  onmessage: ((event: any) => void) | null;
  onclose: ((event: any) => void) | null;
}

const OPEN = 1;

export function lineOver(socket: SocketLike): Line {
  const unpacker = new Unpacker();
  const line: Line = {
    receive: null,
    closed: null,
    post: (message) => {
      // Its other end has just closed it, and nobody hears it any more.
      if (socket.readyState > OPEN) return;
      for (const frame of pack([message])) socket.send(frame);
    },
    close: () => socket.close(),
  };
  socket.binaryType = 'arraybuffer';
  socket.onmessage = ({ data }) => {
    const message = unpacker.take(typeof data === 'string' ? data : new Uint8Array(data));
    if (message) line.receive?.(message[0]);
  };
  socket.onclose = () => line.closed?.();
  return line;
}
