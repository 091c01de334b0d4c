import { expect, test, vi } from 'vitest';
import type { PageDriver } from '../desktop/driver.ts';
import { areasOf, Focus } from './focus.ts';
import { SelfTest, type Stage } from './selftest.ts';
import { workflow } from './workflow.ts';

const stage = (name: string, needs: Stage['needs'], problem?: string): Stage => ({
  needs,
  async run({ evaluate, problems }) {
    const seen = await evaluate(name, async () => ({}));
    if (problem) problems.push(problem);
    return seen;
  },
});

const STILL = new Promise<never>(() => {});

/**
 * Runs stages on a page that answers each script with the next of the records, and tells all that was printed. After
 * `STILL` it answers nothing any more.
 */
async function run(stages: Stage[], env: Record<string, string>, ...answers: (object | Error)[]) {
  const printed: string[] = [];
  const spies = [
    vi.spyOn(console, 'log').mockImplementation((line) => void printed.push(line)),
    vi.spyOn(console, 'error').mockImplementation((line) => void printed.push(line)),
  ];
  const page = {
    loaded: Promise.resolve(),
    gone: new Promise(() => {}),
    picture: async () => Buffer.from('a picture'),
    run: async () => {
      const answer = answers[0] === STILL ? STILL : answers.shift();
      if (answer instanceof Error) throw answer;
      return answer;
    },
  } as unknown as PageDriver;
  const code = await new SelfTest(
    {
      page,
      profile: '/p',
      env,
      lent: {
        setPulls: () => {},
        removalQuestion: () => null,
        callTool: async () => '',
        agentLaunch: { command: '', args: [] },
      },
      settle: async () => {},
    },
    stages,
    { settling: 0, patience: answers.includes(STILL) ? 50 : 60_000 },
  ).run();
  for (const spy of spies) spy.mockRestore();
  return { code, printed: printed.join('\n') };
}

test('a problem closes the later stages that need a clean run, and no others', async () => {
  const stages = [
    stage('render', []),
    stage('git: push', ['folder']),
    stage('terminal flow', ['folder'], 'the shell is slow'),
    stage('searching', ['clean'], 'never said'),
    stage('last', []),
  ];
  const { code, printed } = await run(stages, { TARVIK_SMOKE_FOLDER: '/f' }, { a: 1, b: 1 }, {}, { c: 2 }, { b: 3 });
  expect(code).toBe(1);
  expect(printed).toBe(
    'SMOKE: render\nSMOKE: git: push\nSMOKE: terminal flow\nSMOKE: last\n' +
      'SMOKE FAIL:\n  - the shell is slow\n{\n  "a": 1,\n  "b": 3,\n  "c": 2\n}',
  );
});

test('what is out of focus is named, not run, and cannot fail', async () => {
  const stages = [stage('render', []), stage('search', [], 'too slow'), stage('Git: a diff', ['clean'])];
  const { code, printed } = await run(stages, { TARVIK_SMOKE_FOCUS: ' Git,, nonsense' }, { a: 1 }, { b: 2 });
  expect(code).toBe(0);
  expect(printed).toBe(
    'SMOKE: render\nSMOKE: search  (skipped, not in focus)\nSMOKE: Git: a diff\n' +
      'SMOKE: focused on git, nonsense; other stages were skipped\nSMOKE PASS\n{\n  "a": 1,\n  "b": 2\n}',
  );
});

test('a script that throws ends the run with its message', async () => {
  const { code, printed } = await run([stage('render', []), stage('next', [])], {}, new Error('no tabs'));
  expect(code).toBe(1);
  expect(printed).toBe('SMOKE: render\nSMOKE FAIL: script error in render: no tabs');
});

test('a page that stands still ends the run, and says in which stage', async () => {
  const { code, printed } = await run([stage('render', []), stage('next', [])], {}, { a: 1 }, STILL);
  expect(code).toBe(1);
  expect(printed).toBe('SMOKE: render\nSMOKE: next\nSMOKE FAIL: the page has stood still for 0.05 s in next');
});

test('a stage that fails itself, as for a picture that cannot be written, leaves the others to run', async () => {
  const pictures: Stage = {
    needs: [],
    async run(test) {
      await test.evaluate('render', async () => ({}));
      await test.shot('window');
      return {};
    },
  };
  const inPage = workflow('light tour', (test) => test.evaluate('light: a menu', async () => ({})));
  // No folder can come to stand in a file.
  const env = { TARVIK_SMOKE_SHOTS: import.meta.filename, TARVIK_SMOKE_FOLDER: '/f' };
  const { printed } = await run([pictures, inPage, stage('last', [])], env, {}, new Error('no menu'), { a: 1 });
  expect(printed).toContain('\n  - render: the stage itself failed: ENOTDIR: not a directory, open ');
  expect(printed).toContain('\n  - light tour: the stage itself failed: script error in light: a menu: no menu\n');
  expect(printed).toContain('"a": 1');
});

test('the areas of a stage follow from its name', () => {
  expect(areasOf('worktrees: statuses, shells and the agent mark')).toEqual(['worktrees', 'terminals', 'agents']);
  expect(areasOf('light: the branches')).toEqual(['branches', 'light']);
  expect(areasOf('render')).toEqual([]);
  expect(new Focus('none').covers('workspace')).toBe(true);
});
