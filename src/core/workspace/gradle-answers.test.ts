import { expect, test } from 'vitest';
import { scratchRepository } from '../git/scratch-repository.ts';
import { GradleAnswers, type KnownVariants } from './gradle-answers.ts';

/** As Gradle says it, in its old words and its new ones. */
const old = (task: string, ...names: string[]) =>
  `* What went wrong:\nTask '${task}' is ambiguous in project ':app'. Candidates are: ${names.map((name) => `'${name}'`).join(', ')}.\n`;
const now = (task: string, ...names: string[]) =>
  `Cannot locate tasks that match ':app:${task}' as task '${task}' is ambiguous in project ':app'. ${old('', ...names).split('. ')[1]}`;

test.each([
  [
    old('installDebug', 'installDemoDebug', 'installDemoDebugAndroidTest', 'installProdDebug'),
    ['demoDebug', 'prodDebug'],
  ],
  [now('testDebugUnitTest', 'testDemoDebugUnitTest', 'testProdDebugUnitTest'), ['demoDebug', 'prodDebug']],
  [
    now('lintFreeDebug', 'lintAnalyzeFreeDemoDebug', 'lintFreeDemoDebug', 'lintFreeProdDebug'),
    ['freeDemoDebug', 'freeProdDebug'],
  ],
  [now('cleanDebug', 'cleanDemoDebug'), null],
  ["Task 'installDebug' not found in project ':app'.", []],
  ["Task 'nothing' not found in project ':app'.", null],
])('%j leaves a choice of %j', (output, names) => {
  expect(new GradleAnswers().learn('/shop', output)).toEqual(names);
});

test('what was said is known in the next launch, where there may be more by then', async () => {
  let kept: KnownVariants[] = [];
  const memory = { recall: async () => kept, keep: (_: string, known: KnownVariants[]) => (kept = known) };
  const answers = new GradleAnswers();
  answers.keepIn(memory);
  answers.learn('/shop', old('installDebug', 'installDemoDebug', 'installProdDebug'));
  const next = new GradleAnswers();
  next.keepIn(memory);
  await next.recalled;
  expect(next.of({ root: '/shop', module: ':app' }, 'debug')).toEqual({
    names: ['demoDebug', 'prodDebug'],
    complete: false,
  });
});

test('a flavour that is no more is no longer offered', () => {
  const answers = new GradleAnswers();
  const app = { root: '/shop', module: ':app' };
  answers.learn('/shop', old('installDebug', 'installDemoDebug', 'installProdDebug'));
  answers.learn(
    '/shop',
    "Task 'installDemoDebug' not found in project ':app'. Some candidates are: 'installProdDebug'.",
  );
  expect(answers.of(app, 'debug')).toEqual({ names: ['prodDebug'], complete: true });
  expect(answers.isGone(app, 'demoDebug')).toBe(true);
  expect(answers.of({ root: '/shop', module: ':wear' }, 'debug')).toBeUndefined();
});

test('a further worktree knows what was said in another, until Gradle says there that its branch has others', async () => {
  let kept: KnownVariants[] = [];
  const keep = (root: string, known: KnownVariants[]) =>
    (kept = [...kept.filter((one) => one.root !== root), ...known]);
  const repository = scratchRepository();
  repository.commit('first');
  const [first, fix, before] = ['first', 'fix', 'before'].map((name) => `${repository.root}-${name}`) as [
    string,
    string,
    string,
  ];
  for (const worktree of [first, fix, before]) repository.git('worktree', 'add', '--quiet', worktree);
  const answers = new GradleAnswers();
  answers.keepIn({ recall: async () => kept, keep });
  answers.learn(`${first}/android`, old('installDebug', 'installDemoDebug', 'installProdDebug'));
  repository.git('worktree', 'remove', first);

  const next = new GradleAnswers();
  next.keepIn({ recall: async () => kept, keep });
  await next.recalled;
  const namesIn = (root: string) => next.elsewhere({ root: `${root}/android`, module: ':app' }, 'debug')?.names;
  for (const root of [repository.root, fix, before]) expect(namesIn(root)).toEqual(['demoDebug', 'prodDebug']);
  expect(next.elsewhere({ root: fix, module: ':app' }, 'debug')).toBeUndefined();
  next.learn(`${before}/android`, "Task 'installProdDebug' not found in project ':app'.");
  expect(namesIn(before)).toBeUndefined();
  expect(namesIn(fix)).toEqual(['demoDebug', 'prodDebug']);
});
