import { expect, test } from 'vitest';
import { mcpClient } from './mcp-client.ts';

/** Answers in the middle of other talk, unless it is to wait, and ends when told to. */
const RELAY = `
  require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method } = JSON.parse(line);
    if (method === 'end') process.exit(3);
    if (id && method !== 'wait') console.log('no JSON\\n{"id":"' + id + '"}\\n' + JSON.stringify({ id, result: { method } }));
  });`;

test('answers find their requests, and a relay that ends fails every one at once', async () => {
  const client = mcpClient({ command: process.execPath, args: ['-e', RELAY] }, import.meta.dirname);
  client.notify('hello');
  const replies = await Promise.all([client.request('älter', {}), client.request('b', {})]);
  expect(replies.map(({ id, result }) => [id, result])).toEqual([
    [1, { method: 'älter' }],
    [2, { method: 'b' }],
  ]);
  const lost = [client.request('wait', {}), client.request('end', {})];
  for (const request of lost) await expect(request).rejects.toThrow("Tarvik's MCP server ended (3)");
  await expect(client.request('late', {})).rejects.toThrow('ended (3)');

  const nobody = mcpClient({ command: '/nowhere/relay', args: [] }, import.meta.dirname);
  await expect(nobody.request('initialize', {})).rejects.toThrow("Tarvik's MCP server would not start: ");
});
