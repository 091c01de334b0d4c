import type { Look } from '../looks.ts';

/** The panel as a person sees it, step by step; each begins where the one before has stopped. */
export const worktreeLooks: readonly Look[] = [
  {
    stage: 'worktrees: as drawn, mid-drag',
    shot: 'worktrees-drag-dark',
    script: async ({ sleep, find, rows, rowFor }) => {
      const [first, row] = [rows()[0], rowFor('smoke-tidy-c')];
      if (!first || !row) return { error: 'no rows to drag' };
      const from = row.getBoundingClientRect();
      const top = first.getBoundingClientRect().top + 2;
      const at = {
        clientX: from.left + 40,
        pointerId: 9,
        isPrimary: true,
        buttons: 1,
        bubbles: true,
        cancelable: true,
      };
      const send = (on: EventTarget, type: string, clientY: number) =>
        on.dispatchEvent(new PointerEvent(type, { ...at, clientY }));
      send(row, 'pointerdown', from.top + 8);
      const started = performance.now();
      for (let move = 0; move < 60; move++) send(window, 'pointermove', move % 2 ? from.top + 2 : top);
      const looksMoveMs = (performance.now() - started) / 60;
      send(window, 'pointermove', top);
      await sleep(300);
      return { looksMoveMs, looksLine: find('.side-slot .drop-line') !== null };
    },
  },
  { stage: 'worktrees: as drawn, mid-drag, light', theme: 'light', shot: 'worktrees-drag-light' },
  {
    stage: 'worktrees: the mark picker, as drawn',
    shot: 'mark-picker-light',
    script: async (hand) => {
      const { sleep, until, find } = hand;
      hand.press({ code: 'Escape', key: 'Escape' }, window);
      window.dispatchEvent(new PointerEvent('pointerup', { pointerId: 9, buttons: 0, bubbles: true }));
      await sleep(200);
      await hand.menuOn(hand.rowFor('smoke-tidy-a')!, 'Change Mark…');
      const picker = await until(() => find('[data-mark-picker]'), 10, 100);
      if (!picker) return { error: 'the mark picker did not open' };
      await sleep(300);
      const box = picker.getBoundingClientRect();
      const looksPickerInside = box.left >= 0 && box.top >= 0 && box.right <= innerWidth && box.bottom <= innerHeight;
      return { looksPickerInside };
    },
  },
  { stage: 'worktrees: the mark picker, dark', theme: 'dark', shot: 'mark-picker-dark' },
  {
    stage: 'worktrees: the panel, as drawn',
    shot: 'worktrees-dark',
    script: async ({ sleep, find, press, rowFor }) => {
      press({ code: 'Escape', key: 'Escape' }, window);
      await sleep(300);
      const row = rowFor('smoke-tidy-a')!;
      const [mark, name] = ['.mark', '.name'].map((selector) => row.querySelector(selector)!.getBoundingClientRect());
      const middle = (box: DOMRect) => box.top + box.height / 2;
      return {
        looksPickerClosed: !find('[data-mark-picker]'),
        looksMarkInline:
          mark!.left >= name!.right &&
          Math.abs(middle(mark!) - middle(name!)) < 2 &&
          Math.max(mark!.width, mark!.height) <= 9,
      };
    },
  },
  { stage: 'worktrees: the panel, light', theme: 'light', shot: 'worktrees-light' },
  {
    stage: 'worktrees: keep awake, from the menu',
    shot: 'keep-awake-menu-light',
    script: async ({ sleep, menuLabels, rowFor }, computer) => {
      const labels = await menuLabels(rowFor('smoke-tidy-a')!);
      await sleep(300);
      return { looksAwakeOffered: labels.includes(`Keep ${computer} Awake`) };
    },
  },
  { stage: 'worktrees: keep awake, the menu, dark', theme: 'dark', shot: 'keep-awake-menu-dark' },
  {
    stage: 'worktrees: kept awake, as drawn',
    shot: 'keep-awake-row-dark',
    script: async ({ sleep, closeMenu, menuOn, rowFor }, computer) => {
      closeMenu();
      await sleep(150);
      const row = () => rowFor('smoke-tidy-a')!;
      const height = () => row().closest('.item')!.getBoundingClientRect().height;
      const before = height();
      await menuOn(row(), `Keep ${computer} Awake`);
      await sleep(300);
      const cup = row().querySelector('[data-awake]')?.getBoundingClientRect();
      const name = row().querySelector('.name')!.getBoundingClientRect();
      const middle = (box: DOMRect) => box.top + box.height / 2;
      const isBehind = cup !== undefined && cup.left >= name.right && Math.abs(middle(cup) - middle(name)) < 2;
      return { looksAwakeInline: isBehind && height() === before };
    },
  },
  { stage: 'worktrees: kept awake, light', theme: 'light', shot: 'keep-awake-row-light' },
  {
    stage: 'worktrees: let the Mac sleep again',
    script: async ({ sleep, menuOn, rowFor }, computer) => {
      await menuOn(rowFor('smoke-tidy-a')!, `Let ${computer} Sleep`);
      await sleep(250);
      return { looksAwakeOff: !rowFor('smoke-tidy-a')!.querySelector('[data-awake]') };
    },
  },
  { stage: 'worktrees: back to dark for a long name', theme: 'dark' },
  {
    stage: 'worktrees: a long name fades into its mark',
    shot: 'long-name-dark',
    script: async ({ all, rows, rowFor, settle }) => {
      const label = 'Payments rewrite for the new provider and the whole checkout';
      const entry = (await tarvik.worktrees.list()).find(({ branch }) => branch === 'smoke-tidy-c');
      if (!entry) return { error: 'the worktree to rename is gone' };
      const heightOf = (row: Element) => row.closest('.item')!.getBoundingClientRect().height;
      const before = heightOf(rowFor('smoke-tidy-c')!);
      await tarvik.worktrees.rename(entry.path, label);
      (globalThis as { __smokeLongPath?: string }).__smokeLongPath = entry.path;
      const name = await settle(() => {
        const row = rows().find((one) => all('.open', one)[0]?.title.includes(entry.path));
        const found = row && all('.name', row)[0];
        return found?.textContent?.trim().startsWith('Payments') && found.hasAttribute('data-clipped') && found;
      });
      if (!name) return { error: 'a long name was not marked as clipped' };
      const row = name.closest('.worktree')!;
      const style = getComputedStyle(name);
      const mark = row.querySelector('.mark')?.getBoundingClientRect();
      const end = name.getBoundingClientRect().right;
      return {
        looksLongFaded: style.maskImage.includes('linear-gradient') && style.textOverflow === 'clip',
        looksLongMark:
          mark !== undefined &&
          mark.left >= end - 0.5 &&
          mark.right <= row.getBoundingClientRect().right &&
          mark.width > 0,
        looksLongHeight: heightOf(row) === before,
        looksShortPlain: !rows().some((one) => one !== row && all('.name[data-clipped]', one).length > 0),
      };
    },
  },
  { stage: 'worktrees: a long name, light', theme: 'light', shot: 'long-name-light' },
  {
    stage: 'worktrees: back to the theme it had',
    theme: 'dark',
    script: async ({ settle, rowFor }) => {
      const page = globalThis as { __smokeLongPath?: string };
      if (page.__smokeLongPath) {
        await tarvik.worktrees.rename(page.__smokeLongPath, '');
        delete page.__smokeLongPath;
        await settle(() => rowFor('smoke-tidy-c'));
      }
      return {};
    },
  },
];
