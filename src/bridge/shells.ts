import { TERMINAL_LINE, terminalLine } from '../shared/channels/terminals.ts';
import type { TarvikBridge } from '../shared/channels.ts';
import {
  type FromTerminalHost,
  noScreen,
  type TerminalColors,
  type TerminalScreen,
  type ToTerminalHost,
} from '../shared/terminals.ts';
import type { Line, Wire } from '../shared/wire.ts';

/** A page that waits longer for an answer would rather go on without. */
const ANSWER_LIMIT_MS = 2_000;

type Shells = Pick<
  TarvikBridge['terminal'],
  | 'write'
  | 'writeToReader'
  | 'resize'
  | 'parsed'
  | 'clear'
  | 'colors'
  | 'attach'
  | 'detach'
  | 'screen'
  | 'onData'
  | 'onExit'
  | 'onSnapshot'
  | 'onQuiet'
>;

/**
 * The page's side of its line to the terminal host. A new line replaces the old one whenever the host was started
 * anew; what the page says before the first one waits for it.
 */
export function shellsOver(wire: Wire): Shells {
  const data = new Listeners<[id: string, data: string]>();
  const quiet = new Listeners<[id: string, characters: number]>();
  const snapshots = new Listeners<Parameters<Parameters<Shells['onSnapshot']>[0]>>();
  const exits = new Listeners<[id: string, code: number]>();
  const waiting: ToTerminalHost[] = [];
  /** By token; without an answer a question has the one that says nothing. */
  const asked = new Map<number, (answer?: TerminalScreen | boolean) => void>();
  let line: Line | null = null;
  let tokens = 0;
  /** Every new host is to know them. */
  let colors: TerminalColors | null = null;

  const post = (message: ToTerminalHost) => {
    if (line) line.post(message);
    else waiting.push(message);
  };
  const answer = (token: number, given?: TerminalScreen | boolean) => {
    asked.get(token)?.(given);
    asked.delete(token);
  };
  const ask = <T extends TerminalScreen | boolean>(question: (token: number) => ToTerminalHost, silence: T) =>
    new Promise<T>((resolve) => {
      const token = ++tokens;
      const timer = setTimeout(() => answer(token), ANSWER_LIMIT_MS);
      asked.set(token, (given) => {
        clearTimeout(timer);
        resolve((given as T | undefined) ?? silence);
      });
      post(question(token));
    });
  const receive = (message: FromTerminalHost) => {
    switch (message.kind) {
      case 'data':
        for (const { id, data: text } of message.batch) data.tell(id, text);
        for (const [id, characters] of message.quiet) quiet.tell(id, characters);
        break;
      case 'snapshot':
        return snapshots.tell(message.id, message.snapshot);
      case 'screen':
        return answer(message.token, message.screen);
      case 'reader':
        return answer(message.token, message.isShell);
      case 'exit':
        return exits.tell(message.id, message.code);
    }
  };

  wire.listenForLines(TERMINAL_LINE, (next) => {
    line?.close();
    next.receive = (message) => receive(message as FromTerminalHost);
    // Their answers would have come from the host behind the old line. Questions that still wait for a line go on.
    const unasked = new Set(waiting.map((message) => ('token' in message ? message.token : null)));
    for (const token of [...asked.keys()]) if (!unasked.has(token)) answer(token);
    // A host that starts anew gets what is said until then: the first shell in it is shown before its line is there.
    next.closed = () => {
      if (line === next) line = null;
    };
    line = next;
    if (colors) next.post({ kind: 'colors', colors } satisfies ToTerminalHost);
    for (const message of waiting.splice(0)) next.post(message);
  });
  wire.listen(terminalLine.lost.channel, (exit) => {
    const { id, code } = exit as { id: string; code: number };
    exits.tell(id, code);
  });
  wire.tell(terminalLine.connect.channel, []);

  return {
    write: (id, text) => post({ kind: 'write', id, data: text }),
    writeToReader: (id, shell, program) =>
      ask((token) => ({ kind: 'writeToReader', id, shell, program, token }), false),
    resize: (id, cols, rows) => post({ kind: 'resize', id, cols, rows }),
    parsed: (id, characters, reading) => post({ kind: 'parsed', id, characters, reading }),
    clear: (id) => post({ kind: 'clear', id }),
    colors: (next) => {
      colors = next;
      line?.post({ kind: 'colors', colors } satisfies ToTerminalHost);
    },
    attach: (id) => post({ kind: 'attach', id }),
    detach: (id) => post({ kind: 'detach', id }),
    screen: (id) => ask((token) => ({ kind: 'screen', id, token }), noScreen()),
    onData: (listener) => data.add(listener),
    onExit: (listener) => exits.add(listener),
    onSnapshot: (listener) => snapshots.add(listener),
    onQuiet: (listener) => quiet.add(listener),
  };
}

/** Each listener once, however often it was added. */
class Listeners<Args extends unknown[]> {
  #all = new Set<(...args: Args) => void>();

  add(listener: (...args: Args) => void): () => void {
    this.#all.add(listener);
    return () => void this.#all.delete(listener);
  }

  tell(...args: Args): void {
    for (const listener of this.#all) listener(...args);
  }
}
