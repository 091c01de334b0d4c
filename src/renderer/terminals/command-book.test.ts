import { expect, test } from 'vitest';
import {
  type CommandBook,
  commandScore,
  forgetCommand,
  keptCommand,
  packBook,
  parseBook,
  pinCommand,
  rememberCommand,
  topCommands,
} from './command-book.ts';

const DAY = 24 * 60 * 60_000;

test.each([
  ['npm test  ', 'npm test'],
  [' npm test', null],
  ['ab', null],
  ['x'.repeat(400), 'x'.repeat(400)],
  ['x'.repeat(401), null],
  ['make \\', null],
  ['ls -la', null],
  ['LS -la', 'LS -la'],
  ['export GITHUB_TOKEN=abc', null],
  ['MY_PASSWORDS=a b', null],
  ['PASSWORDLESS=1 run', 'PASSWORDLESS=1 run'],
  ['curl -H "Authorization: x"', null],
  ['mysql -psecret', null],
  ['ssh -p 22 host', 'ssh -p 22 host'],
  ['export AWS_SECRET_ACCESS_KEY=wJalr', null],
  ['STRIPE_KEY=sk_live node pay.js', null],
  ['mysql --password hunter2', null],
  ['aws configure set --secret-access-key wJalr', null],
  ['docker login --password-stdin < word', 'docker login --password-stdin < word'],
  ['docker login -u ada -p hunter2', null],
  ['curl -u ada:hunter2 example.test', null],
  ["curl --user 'ada:hunter2' example.test", null],
  ['docker run -u 1000:1000 alpine', 'docker run -u 1000:1000 alpine'],
  ['git push -u origin HEAD:main', 'git push -u origin HEAD:main'],
  ['psql postgres://ada:hunter2@localhost/harbor', null],
  ['git clone https://ghp_word@example.test/a.git', null],
  [`echo ghp_${'a1'.repeat(18)} | gh auth login --with-token`, null],
  ['npm config set //registry.example.test/:_authToken word', null],
  ['aws configure set aws_secret_access_key wJalr', null],
  [`curl -H "X-Auth: sk-proj-${'a1'.repeat(18)}" localhost`, null],
  ['npm_config_update_notifier=false npm test', 'npm_config_update_notifier=false npm test'],
  ['git clone ssh://git@example.test/a.git', 'git clone ssh://git@example.test/a.git'],
  ['sort --key=2 passengers.txt', 'sort --key=2 passengers.txt'],
])('of %j it keeps %j', (line, kept) => expect(keptCommand(line)).toBe(kept));

const book = (...texts: string[]) =>
  texts.reduce<CommandBook>((known, text, at) => rememberCommand(known, '/p', text, at), new Map());

test('what is run often and lately comes first, what is pinned before it', () => {
  expect(commandScore({ text: '', count: 4, last: 0 }, 14 * DAY)).toBe(2);
  const known = pinCommand(book('one', 'two', 'two', 'three'), '/p', 'one', true);
  expect(topCommands(known.get('/p')!, 10).map(({ text }) => text)).toEqual(['one', 'two', 'three']);
  expect(pinCommand(known, '/p', 'one', false).get('/p')![0]).toEqual({ text: 'one', count: 1, last: 0 });
  expect(forgetCommand(book('one'), '/p', 'one').size).toBe(0);
});

test('the book stays small', () => {
  const full = book(...Array.from({ length: 121 }, (_, at) => `command ${at}`));
  expect(full.get('/p')).toHaveLength(120);
  expect(full.get('/p')!.some(({ text }) => text === 'command 0')).toBe(false);
  const projects = Array.from({ length: 41 }, (_, at) => at).reduce<CommandBook>(
    (known, at) => rememberCommand(known, `/${at}`, 'make', 100 - at),
    new Map(),
  );
  expect([projects.size, projects.has('/0'), projects.has('/40')]).toEqual([40, true, false]);
});

test('a stored book is read as far as it can be', () => {
  const known = pinCommand(book('one', 'two'), '/p', 'two', true);
  expect(parseBook(packBook(known))).toEqual(known);
  const stored = {
    '/a': [
      { text: 'x', count: 1, last: 2, pinned: 'yes' },
      { text: 'y', count: '1', last: 2 },
      { text: 'mysql --password hunter2', count: 1, last: 2 },
    ],
    '/b': {},
  };
  expect([...parseBook(JSON.stringify(stored))]).toEqual([['/a', [{ text: 'x', count: 1, last: 2 }]]]);
  for (const bad of [null, '', '{', '[]', 'null', '7']) expect(parseBook(bad).size).toBe(0);
});
