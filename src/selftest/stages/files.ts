import { rm } from 'node:fs/promises';
import type { Stage } from '../selftest.ts';

const NEW = 'tarvik-smoke-new.txt';
const RENAMED = 'tarvik-smoke-renamed';

/** A file is made and renamed in the project tree, whose names and signs tell what its files are. */
export const files: Stage = {
  needs: ['git', 'clean'],
  async run({ evaluate, problems, folder }) {
    const seen = await evaluate(
      'file management',
      async (hand, created, renamed) => {
        const { sleep, until, find, all, text, press, rightClick, show, newFile } = hand;
        const names = () => all('.tree-root .row .name').map(text);

        await show('Project');
        await until(() => find('.tree-root .row'));
        const before = {
          treeRowsBefore: names().length,
          iconBadges: all('.tree-root .badge').length,
          folderIcons: all('.tree-root .icon').length,
          vcsColoured: all('.tree-root .name:is(.modified, .added, .untracked, .conflicted, .deleted)').length,
        };
        const missing = await newFile(created);
        if (missing) return missing;
        const isCreated = Boolean(await until(() => names().includes(created)));

        // It opens, and takes the keyboard: from whatever is typed into next, if that comes first.
        const isOpen = await until(() => document.activeElement?.closest('.monaco-editor'));

        const row = all('.tree-root .row').find((candidate) => text(candidate).includes(created));
        if (row) rightClick(row, 40, 10);
        (await until(() => all('.menu .item').find((item) => text(item).includes('Rename'))))?.click();
        const name = await until(() => find('.tree-root input'));
        if (name) {
          // Letter by letter into what is selected, as a person types.
          for (const letter of renamed) {
            document.execCommand('insertText', false, letter);
            await sleep(0);
          }
          press({ code: 'Enter', key: 'Enter' }, name);
        }
        const isRenamed = Boolean(name && (await until(() => names().includes(`${renamed}.txt`))));

        find('.tw-action[title="Collapse All"]')?.click();
        await sleep(400);
        await show('Project');
        await sleep(800);
        return { ...before, created: isCreated, opened: Boolean(isOpen), renamed: isRenamed };
      },
      NEW,
      RENAMED,
    );
    for (const name of [NEW, `${RENAMED}.txt`]) await rm(`${folder}/${name}`, { force: true });
    if (seen.error) problems.push(seen.error);
    problems.unless(seen.iconBadges !== 0, 'no file-type icons rendered');
    problems.unless(seen.folderIcons !== 0, 'no folder icons rendered');
    problems.unless(seen.vcsColoured !== 0, 'no filenames carry a VCS status colour');
    problems.unless(seen.created, 'creating a file from the tree failed');
    problems.unless(seen.opened, 'a file made in the tree did not open with the keyboard in it');
    problems.unless(seen.renamed, 'renaming from the context menu failed');
    return seen;
  },
};
