import { expect, test } from 'vitest';
import { TERMINAL_LINE } from '../shared/channels/terminals.ts';
import type { ToTerminalHost } from '../shared/terminals.ts';
import type { Line, Wire } from '../shared/wire.ts';
import { shellsOver } from './shells.ts';

/** A wire whose lines the test hands over, as a terminal host would that starts. */
function wireToHosts() {
  let introduce: (line: Line, payload?: unknown) => void = () => {};
  const wire = {
    listen: () => () => {},
    tell: () => true,
    listenForLines: (name: string, listener: typeof introduce) => {
      if (name === TERMINAL_LINE) introduce = listener;
    },
  } as unknown as Wire;
  const newHost = () => {
    const asked: ToTerminalHost[] = [];
    const line: Line = {
      post: (message) => void asked.push(message as ToTerminalHost),
      close: () => {},
      receive: () => {},
      closed: () => {},
    };
    introduce(line);
    return { line, asked };
  };
  return { wire, newHost };
}

test('a screen asked for before there is a host is read by the first one; a host that goes leaves none', async () => {
  const { wire, newHost } = wireToHosts();
  const shells = shellsOver(wire);
  const early = shells.screen('term-1');
  const first = newHost();
  expect(first.asked).toEqual([{ kind: 'screen', id: 'term-1', token: 1 }]);
  first.line.receive?.({ kind: 'screen', token: 1, screen: { cols: 80, lines: ['$'] } });
  expect(await early).toEqual({ cols: 80, lines: ['$'] });

  const lost = shells.screen('term-1');
  const second = newHost();
  expect(await lost).toEqual({ cols: 0, lines: [] });
  expect(second.asked).toEqual([]);
});
