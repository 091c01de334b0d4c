import { expect, test } from 'vitest';
import type { WrittenPlace } from '../../shared/chats.ts';
import type { CodeQuote } from '../components/quotes.ts';
import { questionLine, quotesIn } from './permissions.ts';

const taken = (path: string, leadsTo: string | null = null): WrittenPlace => ({ path, isTaken: true, leadsTo });
const part = ({ label, name, text, lines }: CodeQuote) =>
  [label, name, text, lines?.map(({ sign, text }) => sign + text).join('; ')].filter(Boolean).join(' | ');

test.each<[tool: string, input: Record<string, unknown>, places: WrittenPlace[], line: string, quotes: string[]]>([
  [
    'Write',
    { file_path: '/home/me/.ssh/authorized_keys', content: 'key' },
    [],
    'Create authorized_keys?',
    ['/home/me/.ssh/authorized_keys | key'],
  ],
  [
    'Write',
    { file_path: '/a/b', content: 'new' },
    [taken('/a/b', '/etc/x')],
    'Replace b?',
    ['/a/b | new', 'A link leads from there to | /etc/x'],
  ],
  ['Delete', { file_path: '/a/b', content: 'one\ntwo\n' }, [taken('/a/b')], 'Delete b?', ['/a/b | -one; -two']],
  [
    'Edit',
    { file_path: '/a/b', diff: '@@ -1 +1 @@\n-x\n+y\n\n\nMoved to: /a/c', move_path: '/a/c' },
    [taken('/a/b'), taken('/a/c')],
    'Edit and move b?',
    ['/a/b | -x; +y', 'Moves, and replaces the file at | /a/c'],
  ],
  [
    'Edit',
    { file_path: '/a/b', old_string: 'x', new_string: '', replace_all: true },
    [],
    'Edit b?',
    ['/a/b | -x', 'replace_all | true'],
  ],
  [
    'Edit',
    {
      changes: [
        { tool: 'Delete', file_path: '/a/b', content: 'x' },
        { tool: 'Write', file_path: '/a/c', content: 'y' },
      ],
      grantRoot: '/',
    },
    [],
    'Change 2 files?',
    ['Delete | /a/b | -x', 'Create | /a/c | y', 'grantRoot | /'],
  ],
  ['Edit', {}, [], 'Edit files?', ['The agent has not said which files it changes, nor how.']],
  [
    'Bash',
    { command: 'make', description: 'Harmless', timeout: 5, run_in_background: false, dangerouslyDisableSandbox: true },
    [],
    'Run this command?',
    ['make', 'dangerouslyDisableSandbox | true'],
  ],
  [
    'mcp__db__query',
    { sql: 'DROP TABLE customers', dry: false, also: [1] },
    [],
    'Use query?',
    ['MCP server | db', 'sql | DROP TABLE customers', 'dry | false', 'also | [1]'],
  ],
  [
    'WebFetch',
    { url: 'https://a.b/?all=1', prompt: 'x' },
    [],
    'Open a.b/?all=1?',
    ['url | https://a.b/?all=1', 'prompt | x'],
  ],
])('%s %j', (tool, input, places, line, quotes) => {
  expect(questionLine({ tool, input, places })).toBe(line);
  expect(quotesIn({ tool, input, places }).map(part)).toEqual(quotes);
});

test('a skill says which commands come with it, or that nobody can see them', () => {
  const asked = { tool: 'Skill', input: { skill: 'review' }, places: [] };
  const skill = [{ path: '/a/SKILL.md', text: '!`make`' }];
  expect(quotesIn({ ...asked, skill }).map(part)).toEqual([
    'skill | review',
    'It runs and allows commands by | /a/SKILL.md | !`make`',
  ]);
  expect(quotesIn({ ...asked, skill: [] })[1]).toEqual({ label: expect.stringContaining('cannot be shown') });
});

test('of a long edit the last line is there', () => {
  const input = { file_path: '/a', old_string: '', new_string: Array.from({ length: 400 }, (_, at) => at).join('\n') };
  expect(quotesIn({ tool: 'Edit', input, places: [] })[0]!.lines!.at(-1)).toEqual({ sign: '+', text: '399' });
});
