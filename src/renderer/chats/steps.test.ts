import { expect, test } from 'vitest';
import { questionLine } from './permissions.ts';
import { choiceAnswer, choiceQuestions } from './questions.ts';
import { editLines, plainLine, plainName, stepLine, summaryOf } from './steps.ts';

test.each([
  ['Read', 'running', { file_path: '/a/b/notes.txt/' }, 'Reading notes.txt'],
  ['Write', 'stopped', { file_path: 'notes.txt' }, 'Writing notes.txt'],
  ['Write', 'done', { file_path: 'notes.txt' }, 'Wrote notes.txt'],
  ['Bash', 'running', { command: `${'x'.repeat(81)}\nmore` }, `Running ${'x'.repeat(79)}…`],
  ['Bash', 'running', { command: ['no', 'text'] }, 'Running '],
  ['WebFetch', 'running', { url: 'https://a.b/c/' }, 'Reading a.b/c'],
  ['mcp__github__create_issue', 'running', {}, 'Create issue '],
] as const)('%s, %s, %o', (name, state, input, line) => {
  const { verb, target } = stepLine({ name, input, state });
  expect(`${verb} ${target}`).toBe(line);
});

test.each([
  ['\n```js\nlet a;\n```', 'let a;'],
  ['## All **done**', 'All done'],
  ['1. See [the `log`](http://a.b/c)', 'See the log'],
  ['', ''],
])('%j begins with "%s"', (markdown, line) => expect(plainLine(markdown)).toBe(line));

test('names for people', () => {
  expect(['mcp__a__b__c', 'ExitPlanMode', 'to_do-list'].map(plainName)).toEqual([
    'b c',
    'Exit Plan Mode',
    'to do list',
  ]);
});

test('many steps in one line', () => {
  const step = (name: string, state: 'done' | 'failed' | 'declined' | 'stopped' = 'done') => ({ name, state });
  const steps = [step('Grep'), step('Read'), step('Read', 'stopped'), step('Bash', 'failed'), step('Bash', 'declined')];
  expect(summaryOf(steps)).toBe('Searched, read 1 file, 1 step failed, 1 step declined, 1 step stopped');
  expect(summaryOf([step('Odd', 'failed'), step('Bash', 'failed')])).toBe('2 steps failed');
});

test('what an edit changes, from either form of it', () => {
  const told = (tool: string, input: Record<string, unknown>) =>
    editLines(tool, input).map(({ sign, text }) => sign + text);
  expect(told('Edit', { diff: '--- a\n+++ b\n@@ -1 +1 @@\n-old\n+new\n same' })).toEqual(['-old', '+new']);
  const tricky =
    '@@ -3,3 +3,2 @@ sub\n keep\n--- only for admins\n-x\n+++counter;\n\\ No newline\n@@ -9 +8 @@\n-@@ -1 +1 @@\n+b\n\n+no line';
  expect(told('Edit', { diff: tricky })).toEqual(['--- only for admins', '-x', '+++counter;', '-@@ -1 +1 @@', '+b']);
  expect(told('Edit', { old_string: '', new_string: 'a\n' })).toEqual(['+a', '+']);
  const edits = [{ old_string: 'a', new_string: 'b' }, null, { old_string: 'c' }];
  expect(told('MultiEdit', { edits })).toEqual(['-a', '+b', '-c']);
  expect(told('Write', { old_string: 'a' })).toEqual([]);
});

test('questions are read from whatever comes, and answered beside what came', () => {
  const questions = [
    { question: 'Which?', options: [{ label: 'A' }, { label: '' }, 7], multiSelect: true },
    { question: 'None?', options: [{}] },
    'odd',
  ];
  expect(choiceQuestions({ questions })).toEqual([
    { question: 'Which?', options: [{ label: 'A', description: '' }], multi: true },
  ]);
  expect(choiceQuestions({ questions: 'odd' })).toEqual([]);
  expect(choiceAnswer({ id: 1, answers: 'old' }, { 'Which?': ['C', 'B'], 'None?': [] })).toEqual({
    id: 1,
    answers: { 'Which?': 'C, B' },
  });
  expect(questionLine({ tool: 'AskUserQuestion', input: {}, places: [] })).toBe('Use Ask User Question?');
});
