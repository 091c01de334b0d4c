import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Hand } from '../hand.ts';
import { workflow } from '../workflow.ts';

const STAGE = 'git: comments on a change';
const FILE = 'review-comment.txt';

/** A comment on a line of a change stands under that line, is counted wherever it matters, and goes when discarded. */
export const reviewComments = workflow('review comments', async ({ evaluate, problems, focus, folder }) => {
  if (!focus.covers(STAGE)) return evaluate(STAGE, async () => ({}));
  const path = join(folder!, FILE);
  await writeFile(path, 'one\ntwo\nthree\n');
  const seen = await evaluate(STAGE, commentOn, FILE).finally(() => rm(path, { force: true }));
  if (seen.error !== undefined) {
    problems.push(`review comments: ${seen.error}`);
    return seen;
  }
  const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
  const [kept, pills] = [JSON.stringify(seen.reviewKept), JSON.stringify(seen.reviewPills)];
  const { reviewUnder: under, reviewListed: listed, reviewSends: sends } = seen;
  check(seen.reviewFocused, 'a new comment did not take the keyboard');
  check(kept === `["${FILE}|new|1|one|Say why."]`, `a comment on a line was kept as ${kept}`);
  check(under !== null && Math.abs(under) <= 12, `the comment is drawn ${under}px from under its line`);
  check(pills === '["1 comment","1 comment"]', `the diff and the Commit panel count comments as ${pills}`);
  check(
    listed === 'Say why.' && sends.toLowerCase().includes('send'),
    `the review lists "${listed}" and offers "${sends}"`,
  );
  check(seen.reviewCleared, 'discarding the review left a comment behind');
  return seen;
});

async function commentOn(hand: Hand, name: string) {
  const { sleep, find, all, text, type } = hand;
  const until = <T>(check: () => T | Promise<T>, tries = 20) => hand.until(check, tries, 100);
  if (!(await hand.leaveWorktree())) return { error: 'the window could not go back to the repository' };
  if (!(await hand.show('Commit'))) return { error: 'no Commit button on the stripe' };
  const listed = await hand.until(
    () => {
      find('.side-slot .tw-action[title="Refresh status"]')?.click();
      return hand.changeRow(name);
    },
    30,
    200,
  );
  if (!listed) return { error: 'the new file never reached the Commit panel' };
  find('.open', listed)?.click();
  const diff = await until(() => all('.diff').find((diff) => text(find('.bar .path', diff)) === name), 40);
  const firstLine = () => diff && all('.editor.modified .view-line', diff).find((line) => text(line) === 'one');
  const line = await until(firstLine, 40);
  if (!diff || !line) return { error: 'the change would not open its diff' };
  await sleep(500);

  hand.rightClick(firstLine() ?? line, 10, 8);
  const item = await until(() => all('.menu .item').find((item) => text(item).includes('Comment on Line')));
  if (!item) return { error: 'the diff menu has no Comment on Line' };
  item.click();
  const field = await until(() => find('[data-review-note="new"] textarea'));
  if (!field) return { error: 'no field to write the comment in' };
  await sleep(200);
  const reviewFocused = document.activeElement === field;
  type(field, 'Say why.');
  await sleep(150);
  find('[data-review-note="new"] .primary')?.click();

  const kept = await until(() => find('[data-review-note="kept"]'));
  await sleep(200);
  const bottom = firstLine()?.getBoundingClientRect().bottom ?? 0;
  const reviewUnder = kept && Math.round(kept.getBoundingClientRect().top - bottom);
  const stored = async () => JSON.parse((await tarvik.keeper.texts({}))['tarvik.reviewNotes'] ?? '[]');
  const notes = ((await until(async () => (await stored()).length > 0 && stored())) || []) as Record<string, unknown>[];
  const pills = all('[data-review-notes]');
  pills[0]?.click();
  const popup = await until(() => find('[aria-label="Review comments"]'));
  const said = {
    reviewListed: popup ? text(find('.words', popup)) : '',
    reviewSends: popup ? text(find('[data-send-review]', popup)) : '',
  };
  if (popup) find('.clear', popup)?.click();
  (await until(() => all('button').find((button) => text(button) === 'Discard')))?.click();
  return {
    reviewFocused,
    reviewUnder,
    reviewKept: notes.map(({ path, side, start, code, body }) => [path, side, start, code, body].join('|')),
    reviewPills: pills.map((pill) => pill.getAttribute('aria-label')),
    ...said,
    reviewCleared: Boolean(await until(() => !find('[data-review-note], [data-review-notes]'))),
  };
}
