import type { BranchPull } from '../../shared/github.ts';
import { dropWorktrees, git } from '../git.ts';
import type { Hand } from '../hand.ts';
import { looks } from '../looks.ts';
import type { SelfTest } from '../selftest.ts';
import { workflow } from '../workflow.ts';
import { worktreeLooks } from './worktree-looks.ts';

const TIDY = ['smoke-tidy-a', 'smoke-tidy-b', 'smoke-tidy-c'] as const;
const [A, B, C] = TIDY;
const STAGE = 'worktrees: order, marks, and merged ones removed together';

const pull = (number: number, state: BranchPull['state']): BranchPull => ({
  number,
  title: `Smoke pull request ${number}`,
  url: `https://github.com/example/fixture/pull/${number}`,
  state,
  mine: true,
  ...(state === 'merged' && { closedAt: Date.now() }),
});

/** What the panel arranges by itself, and git never hears of: order, marks, and who keeps the computer awake. */
export const worktreeOrder = workflow('worktree order', async (test) => {
  const { evaluate, focus, lent } = test;
  const folder = test.folder!;
  lent.setPulls({ [A]: pull(901, 'merged'), [B]: pull(902, 'merged'), [C]: pull(903, 'open') });
  let seen: Record<string, any>;
  try {
    seen = await evaluate(STAGE, tidy, TIDY, test.computer);
    if (seen.error === undefined) {
      if (focus.covers(STAGE)) seen = { ...seen, ...(await looks(test, worktreeLooks)) };
      seen = { ...seen, ...(await evaluate('worktrees: the merged ones removed together', removeMerged, TIDY)) };
    }
  } finally {
    lent.setPulls(null);
    await dropWorktrees(folder, TIDY);
  }
  if (!focus.covers(STAGE)) return {};
  const branches = await git(folder, 'branch', '--list', 'smoke-tidy-*', '--format=%(refname:short)');
  if (judge(test, seen, branches.split('\n'))) await git(folder, 'branch', '-D', ...TIDY);
  return seen;
});

/** Answers whether there was anything to judge. */
function judge({ problems, lent, computer }: SelfTest, seen: Record<string, any>, branches: string[]): boolean {
  if (typeof seen.error === 'string') {
    problems.push(`worktree order: ${seen.error}`);
    return false;
  }
  const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
  const list = (names: unknown) => (Array.isArray(names) ? names.join(', ') : String(names));
  const same = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
  const none = (...keys: string[]) => keys.every((key) => seen[key] !== false);
  check(seen.looksError === undefined, `worktree screenshots: ${seen.looksError}`);
  check(
    seen.tidyBaseFirst && !seen.tidyBaseMenu.some((label: string) => label.startsWith('Move ')),
    `the base checkout is not pinned on top as itself: its menu offered ${list(seen.tidyBaseMenu)}`,
  );
  check(seen.tidyAfterDrag[1] === C, `dragging ${C} to the top left the rows as ${list(seen.tidyAfterDrag)}`);
  check(
    seen.tidyDropLine && seen.tidyDragFaded,
    'a dragged worktree showed no drop line, or was not faded while it moved',
  );
  check(seen.tidyOrderKept, 'the order a worktree was dragged into was not kept');
  check(same(seen.tidyAfterCancel, seen.tidyAfterDrag), 'Escape during a drag still moved the worktree');
  check(
    !seen.tidyFirstMenu.includes('Move Up') && seen.tidyFirstMenu.includes('Move Down'),
    `the top worktree's menu offered ${list(seen.tidyFirstMenu)}`,
  );
  check(seen.tidyMovedDown && seen.tidyAfterMenu[2] === C, `Move Down left the rows as ${list(seen.tidyAfterMenu)}`);
  check(
    same(
      seen.tidyGitOrder.filter((name: string) => (TIDY as readonly string[]).includes(name)),
      TIDY,
    ),
    `the new worktrees were not listed as git made them: ${list(seen.tidyGitOrder)}`,
  );
  check(
    seen.tidyAddOffered && seen.tidyPickerFocused && seen.tidyCells === 24,
    `the mark picker was not offered, had ${seen.tidyCells} marks, or took no focus`,
  );
  check(
    seen.tidyPicked === 'circle blue' && seen.tidyChanged === 'diamond green',
    `picking a mark drew ${seen.tidyPicked}, then ${seen.tidyChanged}`,
  );
  check(
    seen.tidyBMarked === 'square purple' && seen.tidyBCleared === null,
    'Remove in the mark picker did not take the mark off',
  );
  check(
    seen.tidyAwakeOffered && seen.tidySleepOffered,
    `a worktree's menu did not offer Keep ${computer} Awake, then Let ${computer} Sleep`,
  );
  check(
    same(seen.tidyAwakeRows, [true, false, false]) && seen.tidyAwakeKept,
    `keeping one worktree awake marked ${list(seen.tidyAwakeRows)}, kept ${seen.tidyAwakeKept}`,
  );
  check(seen.tidyAwakeCleared, `Let ${computer} Sleep left the worktree kept awake`);
  check(
    seen.tidyBefore.length === 4 && !seen.tidyBefore.includes(null) && same(seen.tidyBefore, seen.tidyAfter),
    `a mark changed a card or the selected one: ${seen.tidyBefore.join(' ; ')} became ${seen.tidyAfter.join(' ; ')}`,
  );
  for (const [at, branch] of TIDY.entries()) {
    const entry = seen.tidyGitNames[at];
    check(
      entry === `${branch}|${branch}||${branch}`,
      `git's idea of ${branch} changed with its mark or order: ${entry}`,
    );
  }
  check(seen.tidyOffer === 'Remove 2 merged worktrees', `the merged worktrees were offered as "${seen.tidyOffer}"`);
  check(
    same(seen.tidyMarks, ['merged', 'merged', 'open']),
    `the rows' pull request marks read ${list(seen.tidyMarks)}`,
  );
  check(
    seen.tidyAsked === `2 pull requests merged | ${A}, ${B} | Remove 2 Worktrees`,
    `the merged worktrees were asked about as "${seen.tidyAsked}"`,
  );
  check(
    seen.tidyHeadMenu.includes('Remove 2 Merged Worktrees…'),
    "the project's menu did not offer to remove the merged worktrees",
  );
  const question = lent.removalQuestion();
  check(
    question?.message === 'Remove 2 merged worktrees?' && question.detail.startsWith(`${A} and ${B}.`),
    `removing the merged worktrees asked "${question?.message ?? 'nothing'}"`,
  );
  check(
    seen.tidyRemoved && seen.tidyLeftOpen && seen.tidyOfferGone,
    'removing the merged worktrees did not take exactly those two',
  );
  check(seen.tidyMarksForgotten && seen.tidyMarkKept, 'a removed worktree kept its mark, or the one left lost its own');
  check(
    branches.includes(A) && branches.includes(B),
    `removing merged worktrees took their branches: ${list(branches)}`,
  );
  if (typeof seen.looksMoveMs === 'number') {
    problems.note(`a worktree drag move took ${seen.looksMoveMs.toFixed(2)} ms`);
    check(
      seen.looksMoveMs <= 4,
      `a worktree drag takes ${seen.looksMoveMs.toFixed(1)} ms a move, a quarter of a frame or more`,
    );
  }
  check(
    none('looksLongFaded', 'looksLongMark', 'looksLongHeight', 'looksShortPlain'),
    `a long worktree name was drawn wrong: faded ${seen.looksLongFaded}, mark after it ${seen.looksLongMark}, same height ${seen.looksLongHeight}, short names untouched ${seen.looksShortPlain}`,
  );
  check(
    none('looksLine', 'looksPickerInside', 'looksPickerClosed', 'looksMarkInline'),
    "the worktree panel was drawn wrong: a missing drop line, the picker off screen or left open, or the mark off the name's line",
  );
  check(
    none('looksAwakeOffered', 'looksAwakeInline', 'looksAwakeOff'),
    `keeping a worktree awake was drawn wrong: offered ${seen.looksAwakeOffered}, cup after the name ${seen.looksAwakeInline}, gone after ${seen.looksAwakeOff}`,
  );
  return true;
}

async function tidy(hand: Hand, names: readonly string[], computer: string) {
  const { sleep, until, find, all, text, rows, rowFor, menuLabels, menuOn, closeMenu } = hand;
  const [a, b, c] = names as [string, string, string];
  const drawn = () => rows().map(hand.nameOf);
  const stored = (key: string) => JSON.parse(localStorage.getItem(`tarvik.worktrees.${key}`) ?? 'null');
  if (!(await hand.show('Workspaces'))) return { error: 'no Workspaces button on the stripe' };
  if (!(await hand.leaveWorktree())) return { error: 'the window could not go back to the repository' };
  for (const branch of names) {
    const made = await tarvik.worktrees.create({ branch, create: true, setup: false });
    if (!made.ok) return { error: `git did not make ${branch}: ${made.error ?? ''}` };
  }
  if (!(await hand.settle(() => names.every(rowFor))))
    return { error: 'the panel never listed the three new worktrees' };
  const tidyGitOrder = drawn();

  /** Drags one row onto another; with `cancel`, Escape comes before the pointer is let go. */
  const drag = async (source: Element, target: Element, cancel = false) => {
    const from = source.getBoundingClientRect();
    const at = { clientX: from.left + 40, pointerId: 7, isPrimary: true, bubbles: true, cancelable: true };
    const send = (on: EventTarget, type: string, clientY: number, buttons = 1) =>
      on.dispatchEvent(new PointerEvent(type, { ...at, clientY, buttons }));
    const goal = target.getBoundingClientRect().top + 2;
    send(source, 'pointerdown', from.top + 8);
    send(window, 'pointermove', from.top + 1);
    await sleep(60);
    send(window, 'pointermove', goal);
    await sleep(150);
    const line = find('.side-slot .drop-line') !== null;
    const faded = find('.side-slot .item.dragging') !== null;
    if (cancel) {
      hand.press({ code: 'Escape', key: 'Escape' }, window);
      await sleep(100);
    }
    send(window, 'pointerup', goal, 0);
    await sleep(400);
    return { line, faded };
  };

  const { line: tidyDropLine, faded: tidyDragFaded } = await drag(rowFor(c)!, rows()[0]!);
  const tidyAfterDrag = drawn();
  const orders = Object.values(stored('order') ?? {}) as string[][];
  const tidyOrderKept = orders.some((paths) => paths[1]?.endsWith(c));
  const first = rows()[0]!;
  const tidyBaseFirst = first.dataset.main === 'true' && first.closest('.item')!.classList.contains('base');
  const labelsOf = async (row: Element) => {
    const labels = await menuLabels(row);
    closeMenu();
    await sleep(150);
    return labels;
  };
  const tidyBaseMenu = await labelsOf(first);
  const { line: tidyCancelLine } = await drag(rowFor(b)!, rows()[0]!, true);
  const tidyAfterCancel = drawn();
  const tidyFirstMenu = await labelsOf(rowFor(c)!);
  const tidyMovedDown = await menuOn(rowFor(c)!, 'Move Down');
  const tidyAfterMenu = drawn();

  const geometry = () =>
    [...names.map((name) => rowFor(name)?.closest('.item')), find('.side-slot .item.active')].map((card) => {
      if (!card) return null;
      const box = card.getBoundingClientRect();
      const name = card.querySelector('.name')?.getBoundingClientRect();
      const sizes = [box.width, box.height, name?.left ?? 0, name?.top ?? 0, name?.height ?? 0];
      return sizes.map((size) => Math.round(size * 2) / 2).join(',');
    });
  const markOf = (name: string) => {
    const mark = rowFor(name)?.querySelector<SVGElement>('.mark');
    return mark ? `${mark.dataset.shape} ${mark.dataset.color}` : null;
  };
  const picker = () => find('[data-mark-picker]');
  const pick = async (name: string, label: string, shape: string, color: string) => {
    await menuOn(rowFor(name)!, label);
    const cell = await until(
      () => find(`[data-mark-picker] .cell[data-shape="${shape}"][data-color="${color}"]`),
      10,
      100,
    );
    cell?.click();
    await sleep(250);
    return markOf(name);
  };
  const tidyBefore = geometry();
  const tidyAddOffered = (await labelsOf(rowFor(a)!)).includes('Add Mark…');
  await menuOn(rowFor(a)!, 'Add Mark…');
  const opened = await until(picker, 10, 100);
  const tidyPickerFocused = opened?.contains(document.activeElement) ?? false;
  const tidyCells = opened ? all('.cell', opened).length : 0;
  (opened?.previousElementSibling as HTMLElement | null)?.click();
  await sleep(200);
  const tidyPicked = await pick(a, 'Add Mark…', 'circle', 'blue');
  const tidyChanged = await pick(a, 'Change Mark…', 'diamond', 'green');
  const tidyBMarked = await pick(b, 'Add Mark…', 'square', 'purple');
  await menuOn(rowFor(b)!, 'Change Mark…');
  const remove = await until(
    () => all('[data-mark-picker] button').find((button) => text(button) === 'Remove'),
    10,
    100,
  );
  remove?.click();
  await sleep(250);
  const tidyBCleared = markOf(b);
  const tidyCMarked = await pick(c, 'Add Mark…', 'triangle', 'red');
  const tidyAfter = geometry();

  const [keep, rest] = [`Keep ${computer} Awake`, `Let ${computer} Sleep`];
  const awake = () => names.map((name) => rowFor(name)?.querySelector('[data-awake]') != null);
  const tidyAwakeOffered = (await labelsOf(rowFor(a)!)).includes(keep);
  await menuOn(rowFor(a)!, keep);
  const tidyAwakeRows = awake();
  const tidyAwakeKept = (stored('awake') ?? []).some((path: string) => path.endsWith(a));
  const tidySleepOffered = (await labelsOf(rowFor(a)!)).includes(rest);
  await menuOn(rowFor(a)!, rest);
  const tidyAwakeCleared = !awake().includes(true) && stored('awake')?.length === 0;

  const listed = await tarvik.worktrees.list();
  const tidyGitNames = names.map((name) => {
    const row = listed.find(({ branch }) => branch === name);
    return row ? [row.name, row.branch, row.label ?? '', row.path.split('/').at(-1)].join('|') : null;
  });
  const offer = await hand.settle(() => {
    const button = find('.side-slot [data-remove-merged]');
    return text(button).includes('2') && button;
  });
  if (!offer) return { error: 'two merged worktrees were not offered for removal together' };
  return {
    ...{ tidyGitOrder, tidyAfterDrag, tidyDropLine, tidyDragFaded, tidyOrderKept, tidyBaseFirst, tidyBaseMenu },
    ...{ tidyAfterCancel, tidyCancelLine, tidyFirstMenu, tidyMovedDown, tidyAfterMenu, tidyBefore, tidyAfter },
    ...{ tidyAddOffered, tidyPickerFocused, tidyCells, tidyPicked, tidyChanged, tidyBMarked, tidyBCleared },
    ...{ tidyCMarked, tidyAwakeOffered, tidyAwakeRows, tidyAwakeKept, tidySleepOffered, tidyAwakeCleared },
    tidyGitNames,
    tidyOffer: text(offer),
  };
}

async function removeMerged(hand: Hand, names: readonly string[]) {
  const { sleep, until, find, text, rowFor } = hand;
  const [a, b, c] = names as [string, string, string];
  const offered = () => find('.side-slot [data-remove-merged]');
  const offer = await hand.settle(offered);
  const stateOf = (name: string) =>
    rowFor(name)?.closest('.item')?.querySelector<HTMLElement>('.pull-mark')?.dataset.state ?? null;
  const tidyMarks = names.map(stateOf);
  const head = find('.workspace.current .head');
  const tidyHeadMenu = head ? await hand.menuLabels(head) : [];
  hand.closeMenu();
  await sleep(150);
  if (!offer) return { error: 'the offer to remove the merged worktrees went away', tidyMarks };
  const asked = find('.side-slot .row-popover');
  const part = (selector: string) => text(asked?.querySelector(selector));
  const marks = () => JSON.parse(localStorage.getItem('tarvik.worktrees.mark') ?? '{}');
  const markOf = (mark: { shape: string; color: string } | undefined) => (mark ? `${mark.shape} ${mark.color}` : null);
  const drawn = rowFor(c)?.querySelector<SVGElement>('.mark')?.dataset;
  const tidyCMarked = drawn ? `${drawn.shape} ${drawn.color}` : null;
  offered()?.click();
  const tidyRemoved = Boolean(await until(() => !rowFor(a) && !rowFor(b), 80));
  const kept = Object.entries(marks()) as [string, { shape: string; color: string }][];
  const seen = {
    tidyMarks,
    tidyHeadMenu,
    tidyAsked: asked && [part('.heading'), part('.detail'), part('.btn.primary')].join(' | '),
    tidyCMarked,
    tidyRemoved,
    tidyLeftOpen: rowFor(c) !== null,
    tidyOfferGone: !offered(),
    tidyMarksForgotten: !kept.some(([path]) => path.endsWith(a) || path.endsWith(b)),
    tidyMarkKept: kept.some(([path, mark]) => path.endsWith(c) && markOf(mark) === tidyCMarked),
  };
  const left = (await tarvik.worktrees.list()).find(({ branch }) => branch === c);
  if (left) await tarvik.worktrees.remove(left.path, true);
  for (const key of ['order', 'mark']) localStorage.removeItem(`tarvik.worktrees.${key}`);
  await hand.settle(() => !rowFor(c));
  return seen;
}
