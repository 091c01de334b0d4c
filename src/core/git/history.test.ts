import { join } from 'node:path';
import { expect, test } from 'vitest';
import { core, type GitCheckout } from '../core.ts';
import { childrenFirst } from './log-graph.ts';
import { refused, scratchRepository } from './scratch-repository.ts';

let git: GitCheckout;

test('logs, ranges and the graph', async () => {
  const scratch = scratchRepository();
  git = await core.gitOpen(scratch.root);
  for (const empty of [git.gitLog(5), git.gitLogGraph(5), git.gitFirstPush(5), git.gitSubjects('main..main')])
    expect(await empty).toEqual([]);
  expect([await git.gitRevParse('HEAD'), await git.gitLastCommitMessage()]).toEqual([null, '']);

  const first = scratch.commit('first, with "quotes"\n\nand a body\n');
  scratch.git('tag', 'v1');
  scratch.git('switch', '--quiet', '--create', 'topic');
  const topic = scratch.commit('on topic');
  scratch.git('switch', '--quiet', 'main');
  const second = scratch.commit('second');
  scratch.write('a', 'x');
  scratch.git('stash', '--include-untracked');
  scratch.git('merge', '--quiet', '--no-edit', 'topic');

  expect(await git.gitLog(1, 'v1')).toMatchObject([{ subject: 'first, with "quotes"', body: 'and a body' }]);
  const log = await git.gitLog(200, `${first}..HEAD`);
  expect(log.map(({ subject }) => subject).sort()).toEqual(["Merge branch 'topic'", 'on topic', 'second']);
  expect(await git.gitSubjects('topic..main')).toEqual(["Merge branch 'topic'", 'second']);
  const graph = await git.gitLogGraph(500);
  expect(graph[0]).toMatchObject({ refs: ['HEAD -> refs/heads/main'], parents: [second, topic], author: 'Ada' });
  expect(graph[3]).toMatchObject({
    hash: first,
    subject: 'first, with "quotes"',
    refs: ['tag: refs/tags/v1'],
    parents: [],
  });
  expect(graph).toHaveLength(4);
  expect(await git.gitLogGraph(1, 'topic')).toMatchObject([{ hash: topic }]);

  expect(await git.gitRevParse('main')).toBe(graph[0]!.hash);
  expect(await git.gitRevParse(`${first}~1`)).toBeNull();
  expect(await git.gitMergeBase('main', 'topic')).toBe(topic);
  expect(await git.gitLastCommitMessage()).toBe("Merge branch 'topic'");
  const stranger = 'f'.repeat(40);
  for (const ref of ['nothing', stranger, '--all', '-x'])
    expect([await git.gitLog(5, ref), await git.gitCommitDetail(ref)], ref).toEqual([[], null]);
});

test('a child stands before its parents even when its clock was wrong', () => {
  const commit = (hash: string, committedAt: number, ...parents: string[]) => ({
    hash,
    committedAt,
    parents,
    shortHash: hash,
    subject: '',
    author: '',
    relativeDate: '',
    authoredAt: committedAt,
    refs: [],
  });
  const found = [
    commit('late-parent', 9, 'root'),
    commit('tip', 5, 'late-parent', 'outside'),
    commit('other', 4, 'root'),
  ];
  expect(childrenFirst([...found, commit('root', 1)]).map(({ hash }) => hash)).toEqual([
    'tip',
    'late-parent',
    'other',
    'root',
  ]);
});

test('a commit tells its files, and both versions of each', async () => {
  const scratch = scratchRepository();
  const text = 'a long line\n'.repeat(9);
  const first = scratch.commit('first', {
    old: text,
    'tab\there': 'one\ntwo\n',
    gone: 'x',
    picture: Buffer.from([0, 1]),
  });
  scratch.git('mv', 'old', 'new');
  scratch.git('rm', '--quiet', 'gone');
  const second = scratch.commit('second\n\nbody\n', { new: `${text}more\n`, 'tab\there': 'one\n', empty: '' });
  git = await core.gitOpen(scratch.root);

  const detail = (await git.gitCommitDetail(second.slice(0, 8)))!;
  expect(detail).toMatchObject({
    hash: second,
    parents: [first],
    subject: 'second',
    body: 'body',
    email: 'ada@example.test',
  });
  expect(detail.files).toEqual([
    { path: 'empty', status: 'added', additions: 0, deletions: 0 },
    { path: 'gone', status: 'deleted', additions: 0, deletions: 1 },
    { path: 'new', status: 'renamed', additions: 1, deletions: 0 },
    { path: 'tab\there', status: 'modified', additions: 0, deletions: 1 },
  ]);
  const roots = (await git.gitCommitDetail(first))!.files;
  expect(roots.map(({ status }) => status)).toEqual(Array(4).fill('added'));
  expect(roots.find(({ path }) => path === 'picture')).toMatchObject({ additions: 0, deletions: 0 });

  expect(await git.gitFileAtCommit(second, 'new')).toEqual({ before: text, after: `${text}more\n` });
  expect(await git.gitFileAtCommit(second, 'gone')).toEqual({ before: 'x', after: '' });
  expect(await git.gitFileAtCommit(first, 'old')).toEqual({ before: '', after: text });

  // A merge shows what it brought to the branch it was made on.
  scratch.git('switch', '--quiet', '--create', 'side', first);
  scratch.commit('side', { side: 'x\n' });
  scratch.git('merge', '--quiet', '--no-edit', 'main');
  const merged = (await git.gitCommitDetail('HEAD'))!;
  expect(merged.files.map(({ path }) => path)).toEqual(['empty', 'gone', 'new', 'tab\there']);
});

test('stored versions are exact, and missing ones are not empty ones', async () => {
  const scratch = scratchRepository();
  scratch.git('config', 'core.autocrlf', 'true');
  git = await core.gitOpen(scratch.root);
  expect(await git.gitShowFile('a', 'HEAD')).toBeNull();
  scratch.commit('first', { empty: '', '1:a': '\ufeffone\ntwo' });
  expect(await git.gitShowFile('empty', '')).toEqual({ text: '' });
  expect(await git.gitShowFile('1:a', '')).toEqual({ text: '\ufeffone\ntwo' });
  expect(await git.gitShowFile('1:a', 'HEAD')).toEqual({ text: '\ufeffone\ntwo' });
  expect(await git.gitShowFile('a', '')).toBeNull();
  expect(await git.gitShowFile('../project/empty', 'HEAD')).toBeNull();

  scratch.git('switch', '--quiet', '--create', 'topic');
  scratch.git('rm', '--quiet', 'empty');
  scratch.commit('topic');
  scratch.git('switch', '--quiet', 'main');
  scratch.commit('main', { empty: 'no more' });
  expect(await git.gitMerge('topic')).toEqual(refused(/CONFLICT/));
  expect(await git.gitConflictStages('empty')).toMatchObject({
    base: { text: '' },
    ours: { text: 'no more' },
    theirs: null,
  });
});

test('blame names who wrote a line, and nobody for what is no text of this repository', async () => {
  const scratch = scratchRepository();
  const first = scratch.commit('first', { a: 'one\n\ttwo\n', picture: Buffer.from([0, 10, 0, 10]) });
  scratch.write('a', 'one\nnew\n\ttwo\n');
  scratch.write('untracked', 'x');
  git = await core.gitOpen(scratch.root);
  const committed = { uncommitted: false, author: 'Ada', summary: 'first', shortHash: first.slice(0, 7) };
  const lines = [
    { line: 1, ...committed },
    { line: 2, uncommitted: true, time: 0 },
    { line: 3, ...committed },
  ];
  expect(await git.gitBlame(join(scratch.root, 'a'))).toMatchObject(lines);
  expect(await git.gitBlameText('a', null, 'one\nnew\n\ttwo\n')).toMatchObject(lines);
  expect(await git.gitBlameText('a', first, null)).toHaveLength(2);
  for (const path of ['untracked', 'picture', '../outside'])
    expect(await git.gitBlame(join(scratch.root, path)), path).toEqual([]);
});

test('blame reads authors that were written down in another alphabet', async () => {
  const scratch = scratchRepository();
  scratch.write('a', Buffer.from('für\n', 'latin1'));
  scratch.git('add', 'a');
  const tree = scratch.git('write-tree');
  const [person, subject] = ['author Zoë <z@example.test> 0 +0000', 'Größe'];
  const commit = (header: string) => {
    const text = `tree ${tree}\n${person}\n${person.replace('author', 'committer')}\n${header}\n${subject}\n`;
    scratch.write('commit', Buffer.from(text, 'latin1'));
    return scratch.git('hash-object', '-t', 'commit', '-w', 'commit');
  };
  git = await core.gitOpen(scratch.root);
  for (const header of ['', 'encoding ISO-8859-1\n']) {
    scratch.git('update-ref', 'refs/heads/main', commit(header));
    expect(await git.gitBlame(join(scratch.root, 'a'))).toMatchObject([{ author: 'Zoë', summary: 'Größe' }]);
    expect(await git.gitLog(1)).toMatchObject([{ author: 'Zoë', subject: 'Größe' }]);
  }
});

test('what a branch has in a file is git’s, and nothing is lost with what was committed there before', async () => {
  const scratch = scratchRepository();
  scratch.write('a', 'one\n');
  scratch.commit('first');
  scratch.git('switch', '--quiet', '--create', 'topic');
  scratch.write('a', 'two\n');
  const isFromGit = async (saved: string) =>
    (await core.gitOpen(scratch.root)).gitIsFromGit(join(scratch.root, 'a'), saved);
  expect(await isFromGit('two\n')).toBe(false);
  scratch.commit('second');
  scratch.git('switch', '--quiet', 'main');
  expect([await isFromGit('two\n'), await isFromGit('three\n')]).toEqual([true, false]);
  scratch.write('a', 'one\nby a formatter\n');
  expect(await isFromGit('two\n')).toBe(false);
});
