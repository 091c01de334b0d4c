import { setTimeout as sleep } from 'node:timers/promises';
import type { SelfTest, Stage } from '../selftest.ts';

const MISSING = 'nothing';

/** Opening a file uncovers the editor; tabs wrap; a double click selects a word, and the menu copies it. */
export const editor: Stage = {
  needs: ['folder', 'clean'],
  async run(test) {
    const { evaluate, problems } = test;
    const opened = await evaluate(
      'editor: tabs, uncovering, and selection',
      async ({ show, sleep, until, find, all, text }) => {
        await show('Ledgra');
        await sleep(600);
        // From half the window over the editor to over everything.
        const zoom = () => find('.tw-act[title^="Maximize"]');
        (await until(zoom, 8))?.click();
        await sleep(300);
        zoom()?.click();
        await sleep(500);
        const editorCoveredFirst = find('.editor-slot') === null;
        if (!find('.tree-root')) {
          await show('Project');
          await sleep(400);
        }
        const file = await until(() => all('.tree-root .row').find((row) => text(find('.name', row)) === 'app.js'));
        file?.click();
        const editorBack = (await until(() => find('.editor-slot'), 20)) !== null;

        const strip = find('.tabs');
        const bar = strip?.closest<HTMLElement>('[data-pane-tabs]');
        const actions = bar && find('.pane-actions', bar);
        const tabs = strip ? all('.tab', strip) : [];
        const edge = (strip?.getBoundingClientRect().right ?? 0) + 1;
        const wide = {
          tabsWrap: strip !== null && getComputedStyle(strip).flexWrap === 'wrap',
          tabCount: tabs.length,
          tabsVisible: tabs.length > 0 && tabs.every((tab) => tab.getBoundingClientRect().right <= edge),
        };
        let narrow = { tabRowsNarrow: 0, actionsTopRight: false };
        if (strip && bar && actions) {
          // Too little room for a tab and the button of new ones side by side.
          bar.style.width = `${actions.offsetWidth + 80}px`;
          await sleep(50);
          const tops = all('.tab, .new-tab', strip).map((item) => Math.round(item.getBoundingClientRect().top));
          const [outer, inner] = [bar.getBoundingClientRect(), actions.getBoundingClientRect()];
          narrow = {
            tabRowsNarrow: new Set(tops).size,
            actionsTopRight: Math.abs(inner.top - outer.top) < 1 && Math.abs(outer.right - inner.right) < 1,
          };
          bar.style.width = '';
          // The lines below move back with it.
          await sleep(50);
        }
        const seen = { editorCoveredFirst, editorBack, ...wide, ...narrow };

        const line = await until(() => find('.pane .slot:not(.hidden) .view-line'), 20);
        if (!line) return { ...seen, selection: 'no code on screen' };
        const tokens = all('span span', line);
        const word = tokens.find((token) => /^[A-Za-z_]\w{2,}$/.test(text(token))) ?? tokens[0];
        if (!word) return { ...seen, selection: 'no token to click' };
        const { left, top, width, height } = word.getBoundingClientRect();
        return {
          ...seen,
          wordX: Math.round(left + width / 2),
          wordY: Math.round(top + height / 2),
          selectedWord: text(word),
          bodyUserSelect: getComputedStyle(document.body).userSelect,
        };
      },
    );

    const { wordX, wordY } = opened;
    const copied = typeof wordX === 'number' && typeof wordY === 'number' ? await copyWord(test, wordX, wordY) : null;

    const { selectedWord = MISSING, bodyUserSelect = MISSING, tabRowsNarrow } = opened;
    const clipboard = copied?.clipboard ?? MISSING;
    problems.unless(opened.editorBack, 'opening a file did not bring the editor back from behind the terminal');
    problems.unless(opened.tabsWrap, 'the tab strip does not wrap, so tabs can still scroll out of sight');
    problems.unless(opened.tabsVisible, `a tab was laid out past the edge of the strip (${opened.tabCount} tabs)`);
    problems.unless(
      tabRowsNarrow >= 2 && opened.actionsTopRight,
      `the pane's actions left the top right corner when the tabs wrapped (${tabRowsNarrow} rows)`,
    );
    if (!copied?.selectionDrawn)
      problems.push(`double-clicking "${selectedWord}" did not select it (body user-select is ${bodyUserSelect})`);
    else if (clipboard !== selectedWord)
      problems.push(
        `copying the selected word put ${JSON.stringify(clipboard)} on the clipboard, expected ${JSON.stringify(selectedWord)}`,
      );
    return { ...opened, ...copied };
  },
};

/** Double-clicks there as a person does, for the editor hears nothing of a click that a script makes. */
async function copyWord({ evaluate, page }: SelfTest, x: number, y: number) {
  for (const count of [1, 2]) {
    await page.click(x, y, count);
    await sleep(60);
  }
  await evaluate('editor: clear the clipboard first', async () => {
    tarvik.clipboard.writeText('tarvik-clipboard-empty');
    return {};
  });
  const selected = await evaluate('editor: what the double click selected', async ({ until, find }) => {
    const drawn = await until(() => find('.pane .slot:not(.hidden) .selected-text'), 16);
    if (drawn) return { selectionDrawn: true };
    return { selectionDrawn: false, editorFocused: document.activeElement?.matches('textarea.inputarea') ?? false };
  });
  const copied = await evaluate(
    'editor: and the selection can be copied',
    async ({ sleep, until, find, all, text, rightClick }) => {
      rightClick(find('.pane .slot:not(.hidden) .view-lines')!, 40, 10);
      const copy = () => all('.menu .item').find((item) => text(find('.label', item)) === 'Copy');
      const item = await until(copy, 20, 200);
      if (!item) return { copyOffered: false };
      item.click();
      await sleep(500);
      return { copyOffered: true, clipboard: await tarvik.clipboard.readText() };
    },
  );
  return { ...selected, ...copied };
}
