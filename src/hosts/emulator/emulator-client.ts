import { type ClientHttp2Session, type ClientHttp2Stream, connect, constants } from 'node:http2';
import type { EmulatorEndpoint } from './registration.ts';

const SERVICE = '/android.emulation.control.EmulatorController';
/** Pictures have several megabytes: they must not wait for room to be granted. */
const WINDOW = 2 ** 31 - 1;
/** Before each message: whether it is compressed, and its length. */
const PREFIX = 5;

/** The service answered, and did not do it. */
class CallFailed extends Error {
  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
  }
}

const [PERMISSION_DENIED, UNAUTHENTICATED] = [7, 16];

/** Whether it lets only the program in that started it. One that does not answer may still be starting. */
export async function isKeptFromUs(endpoint: EmulatorEndpoint): Promise<boolean> {
  const client = new EmulatorClient(endpoint);
  try {
    await client.call('getStatus', new Uint8Array(), 2_000);
    return false;
  } catch (error) {
    return error instanceof CallFailed && [PERMISSION_DENIED, UNAUTHENTICATED].includes(error.status);
  } finally {
    client.close();
  }
}

/** One connection to the control service of an emulator. It is not made again: another emulator may have the port then. */
export class EmulatorClient {
  #session: ClientHttp2Session;

  constructor(private endpoint: EmulatorEndpoint) {
    const session = connect(`http://127.0.0.1:${endpoint.grpcPort}`, { settings: { initialWindowSize: WINDOW } });
    session.on('connect', () => session.setLocalWindowSize(WINDOW));
    // Each call hears of it by itself.
    session.on('error', () => {});
    this.#session = session;
  }

  /** One question and its answer, which may be empty. */
  call(method: string, body: Uint8Array = new Uint8Array(), timeout = 5_000): Promise<Uint8Array> {
    return new Promise((resolve, reject) => {
      const stream = this.#request(method, body);
      const reader = new MessageReader();
      let [answer, status]: [Uint8Array, string] = [new Uint8Array(), ''];
      const fail = (error: Error) => {
        clearTimeout(timer);
        reject(error);
      };
      const timer = setTimeout(() => {
        fail(new Error(`${method} did not answer.`));
        stream.close(constants.NGHTTP2_CANCEL);
      }, timeout);
      // An answer without a message has its status at the front.
      for (const event of ['response', 'trailers'] as const) {
        stream.on(event, (headers) => (status = String(headers['grpc-status'] ?? status)));
      }
      stream.on('data', (chunk: Buffer) => (answer = reader.push(chunk)[0] ?? answer));
      stream.on('error', fail);
      stream.on('close', () => {
        if (status === '' || status === '0') resolve(answer);
        else reject(new CallFailed(`${method} failed with gRPC status ${status}.`, Number(status)));
        clearTimeout(timer);
      });
    });
  }

  /** Hears one message after the other until either side ends it; answers how to end it from here, without a word. */
  stream(method: string, body: Uint8Array, onMessage: (message: Uint8Array) => void, onEnd: () => void): () => void {
    const reader = new MessageReader();
    let ended = false;
    const end = () => {
      if (!ended) onEnd();
      ended = true;
    };
    let stream: ClientHttp2Stream | null = null;
    try {
      stream = this.#request(method, body);
      stream.on('data', (chunk: Buffer) => {
        for (const message of reader.push(chunk)) if (!ended) onMessage(message);
      });
      stream.on('error', end).on('close', end);
    } catch {
      // Whoever asked has not even been answered yet.
      setImmediate(end);
    }
    return () => {
      ended = true;
      stream?.close(constants.NGHTTP2_CANCEL);
    };
  }

  close(): void {
    this.#session.destroy();
  }

  #request(method: string, body: Uint8Array): ClientHttp2Stream {
    const { token } = this.endpoint;
    const stream = this.#session.request({
      ':method': 'POST',
      ':path': `${SERVICE}/${method}`,
      'content-type': 'application/grpc',
      te: 'trailers',
      ...(token !== null && { authorization: `Bearer ${token}` }),
    });
    stream.end(frame(body));
    return stream;
  }
}

function frame(body: Uint8Array): Buffer {
  const prefix = Buffer.alloc(PREFIX);
  prefix.writeUInt32BE(body.length, 1);
  return Buffer.concat([prefix, body]);
}

/** Puts messages together again. A large one is copied once, when it is complete. */
class MessageReader {
  #held: Buffer[] = [];
  #length = 0;
  /** Of the message that is coming, with its prefix; 0 while that is not known. */
  #wanted = 0;

  push(chunk: Buffer): Buffer[] {
    this.#held.push(chunk);
    this.#length += chunk.length;
    const messages: Buffer[] = [];
    while (this.#length >= (this.#wanted || PREFIX)) {
      const held = this.#held.length === 1 ? this.#held[0]! : Buffer.concat(this.#held);
      this.#held = [held];
      if (this.#wanted === 0) {
        this.#wanted = PREFIX + held.readUInt32BE(1);
        continue;
      }
      messages.push(held.subarray(PREFIX, this.#wanted));
      this.#held = [held.subarray(this.#wanted)];
      this.#length -= this.#wanted;
      this.#wanted = 0;
    }
    return messages;
  }
}
