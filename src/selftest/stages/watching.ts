import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { SelfTest, Stage } from '../selftest.ts';

const NAME = 'tarvik-smoke-watch.txt';
const CHANGED = 'after, from outside';
const MINE = 'MINE';

/** What another program does to a file reaches the tree and the editor, but never takes unsaved text away. */
export const watching: Stage = {
  needs: ['folder', 'clean'],
  async run(test) {
    const { evaluate, problems, folder } = test;
    const file = join(folder!, NAME);
    const write = (text: string) => writeFile(file, `${text}\n`);
    try {
      const { commitOpen } = await evaluate(
        'watching: nothing has changed yet',
        async ({ sleep, until, find, show }) => {
          await show('Commit');
          const changes = await until(() => find('.commit .changes'));
          await sleep(900);
          return { commitOpen: changes !== null };
        },
      );
      problems.unless(commitOpen, 'the Commit view would not open, so the watcher could not be observed');
      await write('before');
      const appearing = await evaluate(
        'watching: a file appears',
        async ({ until, find, all, text, show, changeRow }, name) => {
          const inCommit = Boolean(await until(() => changeRow(name)));
          await show('Project');
          const row = await until(() => all('.tree-root .row').find((row) => text(find('.name', row)) === name));
          if (!row) return { inCommit, appeared: false };
          row.click();
          const shown = () => text(find('.pane .slot:not(.hidden) .view-lines')).includes('before');
          return { inCommit, appeared: true, opened: Boolean(await until(shown)) };
        },
        NAME,
      );
      problems.unless(!commitOpen || appearing.inCommit, 'a file created outside Tarvik never reached git status');
      problems.unless(appearing.appeared, 'a file created outside Tarvik never appeared in the tree');
      if (!appearing.appeared) return appearing;
      problems.unless(appearing.opened, 'the file created outside Tarvik would not open');
      if (appearing.opened !== true) return appearing;

      await write(CHANGED);
      const following = await evaluate(
        'watching: an outside edit lands',
        async ({ until, find }, changed) => {
          const drawn = () => find('.pane .slot:not(.hidden) .view-lines')?.textContent.replaceAll('\u00a0', ' ') ?? '';
          const followed = Boolean(await until(() => drawn().includes(changed)));
          return followed
            ? { followed, stale: false }
            : { followed, stale: drawn().includes('before'), shown: drawn().slice(0, 80) };
        },
        CHANGED,
      );
      problems.unless(
        following.followed,
        following.stale
          ? 'the editor went on showing the old contents after the file changed on disk'
          : 'the editor did not pick up a change made outside Tarvik',
      );
      const conflict = following.followed ? await disagree(test, write) : {};
      return { commitOpen, ...appearing, ...following, ...conflict };
    } finally {
      await rm(file, { force: true });
    }
  },
};

/** Changes the file on the disk while the editor holds text that is not saved. */
async function disagree({ evaluate, problems, page }: SelfTest, write: (text: string) => Promise<void>) {
  await page.focus();
  await sleep(600);
  const { armed, why, hasKeyboard } = await evaluate(
    'watching: unsaved edits are not overwritten',
    async ({ sleep, until, find, press, action }) => {
      const toggle = () => find('.statusbar .toggle');
      await action('Toggle Autosave');
      if (!(await until(toggle, 12))) {
        press({ code: 'Escape', key: 'Escape' });
        return { armed: false, why: 'autosave would not turn off', hasKeyboard: true };
      }
      const input = find('.pane .slot:not(.hidden) textarea.inputarea');
      input?.focus();
      await sleep(0);
      if (input && document.activeElement === input && document.hasFocus()) return { armed: true };
      toggle()?.click();
      if (!input) return { armed: false, why: 'the editor has no input', hasKeyboard: true };
      const hasKeyboard = document.hasFocus();
      return { armed: false, why: `the ${hasKeyboard ? 'editor' : 'window'} never took the keyboard`, hasKeyboard };
    },
  );
  if (!armed) {
    if (hasKeyboard) problems.push(`unsaved edits could not be tried: ${why}`);
    else problems.skip(why ?? 'autosave could not be disarmed');
    return {};
  }
  for (const character of MINE) {
    await page.type(character);
    await sleep(30);
  }
  const typed = await evaluate('watching: the buffer is dirty', async ({ until, find, text }) => {
    const dirty = Boolean(await until(() => find('.tab.active .unsaved'), 12));
    const seen = { dirty, autosaveOffWhenDirty: find('.statusbar .toggle') !== null };
    if (dirty) return seen;
    return {
      ...seen,
      shownBefore: text(find('.pane .slot:not(.hidden) .view-lines')).slice(0, 60),
      activeTab: text(find('.tab.active .name')) || null,
      focused: document.activeElement?.className ?? null,
    };
  });
  await write('clobbered from outside');
  const settled = await evaluate(
    'watching: the conflict is reported',
    async ({ sleep, until, find, text }, mine) => {
      const flashed = Boolean(await until(() => text(find('.statusbar .flash')).includes('unsaved'), 24));
      const drawn = text(find('.pane .slot:not(.hidden) .view-lines'));
      const seen = {
        flashed,
        keptMine: drawn.includes(mine),
        clobbered: drawn.includes('clobbered'),
        stillFocused: document.hasFocus(),
      };
      find('.statusbar .toggle')?.click();
      await sleep(200);
      const autosaveRestored = !find('.statusbar .toggle');
      // As long as something is not saved, nothing is staged, merged or rolled back.
      find('.tab.active .close')?.click();
      (await until(() => find('[role="alertdialog"] .danger'), 12))?.click();
      return { ...seen, autosaveRestored };
    },
    MINE,
  );
  if (!settled.stillFocused) {
    problems.skip(
      'the window lost the keyboard part-way, so the conflict between unsaved edits and the disk was not exercised',
    );
  } else if (!typed.dirty) {
    problems.push('the window has the keyboard, but typing never made the buffer dirty');
  } else {
    problems.unless(settled.keptMine && !settled.clobbered, 'an outside write replaced unsaved edits in the editor');
    problems.unless(settled.flashed, 'the conflict between unsaved edits and the disk was not reported');
  }
  return { ...typed, ...settled };
}
