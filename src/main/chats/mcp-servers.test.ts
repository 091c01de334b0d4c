import { expect, test } from 'vitest';
import { mcpError, parseMcpTools } from './mcp-servers.ts';

test('tools of a server are listed once, with the first line of what they do', () => {
  const many = Array.from({ length: 301 }, (_, at) => ({ name: `tool${at}` }));
  expect(parseMcpTools(many)).toHaveLength(300);
  expect(
    parseMcpTools([
      null,
      { name: 'read', description: ' Reads a file.\nSlowly.', annotations: { readOnlyHint: true } },
      { name: 'read', description: 'Again' },
      { name: 'drop', description: 'x'.repeat(201), annotations: { destructive: true, readOnly: 'yes' } },
    ]),
  ).toEqual([
    { name: 'read', description: 'Reads a file.', readOnly: true, destructive: false },
    { name: 'drop', description: `${'x'.repeat(199)}…`, readOnly: false, destructive: true },
  ]);
});

test.each([
  [undefined, null],
  ['Connection refused: {"code":1}\nat once', 'Connection refused'],
  ['{"code":1}', 'It did not start.'],
])('the error %j reads %j', (error, line) => expect(mcpError(error)).toBe(line));
