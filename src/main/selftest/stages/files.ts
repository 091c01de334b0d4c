import type { Stage } from '../selftest.ts';

interface Seen {
  [field: string]: unknown;
  error?: string;
  iconBadges?: number;
  folderIcons?: number;
  vcsColoured?: number;
  created?: boolean;
  renamed?: boolean;
}

const NEW = 'tarvik-smoke-new.txt';
const RENAMED = 'tarvik-smoke-renamed';

/** A file is made and renamed in the project tree, whose names and signs tell what its files are. */
export const files: Stage = {
  needs: ['git', 'clean'],
  async run({ evaluate, problems, folder }) {
    const seen = await evaluate(
      'file management',
      async (hand, folder, created, renamed): Promise<Seen> => {
        const { sleep, until, find, all, text, type, rightClick, show } = hand;
        const field = () => until(() => find('.tree-root input'));
        const names = () => all('.tree-root .row .name').map(text);
        const enter = (on: Element) =>
          on.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));

        await show('Project');
        await until(() => find('.tree-root .row'));
        const before = {
          treeRowsBefore: names().length,
          iconBadges: all('.tree-root .badge').length,
          folderIcons: all('.tree-root .icon').length,
          vcsColoured: all('.tree-root .name:is(.modified, .added, .untracked, .conflicted, .deleted)').length,
        };
        find('.tw-action[title="New File"]')?.click();
        const newName = await field();
        if (!newName) {
          return {
            error: 'no inline input appeared for New File',
            diagProject: find('.stripe-button[title="Project"]')?.getAttribute('aria-pressed') ?? 'no button',
            diagTree: find('.tree-root') !== null,
            diagRows: names().length,
            diagActions: all('.tw-action').map((action) => action.title),
            diagDialog: find('.dialog') !== null,
          };
        }
        type(newName, created);
        enter(newName);
        const isCreated = Boolean(await until(() => names().includes(created)));

        const row = all('.tree-root .row').find((candidate) => text(candidate).includes(created));
        if (row) rightClick(row, 40, 10);
        (await until(() => all('.menu .item').find((item) => text(item).includes('Rename'))))?.click();
        const name = await field();
        if (name) {
          // Letter by letter into what is selected, as a person types.
          for (const letter of renamed) {
            document.execCommand('insertText', false, letter);
            await sleep(0);
          }
          enter(name);
        }
        const isRenamed = Boolean(name && (await until(() => names().includes(`${renamed}.txt`))));

        await tarvik.files.trash(`${folder}/${renamed}.txt`);
        find('.tw-action[title="Collapse All"]')?.click();
        await sleep(400);
        await show('Project');
        await sleep(800);
        return { ...before, created: isCreated, renamed: isRenamed };
      },
      folder!,
      NEW,
      RENAMED,
    );
    if (typeof seen.error === 'string') problems.push(seen.error);
    problems.unless(seen.iconBadges !== 0, 'no file-type icons rendered');
    problems.unless(seen.folderIcons !== 0, 'no folder icons rendered');
    problems.unless(seen.vcsColoured !== 0, 'no filenames carry a VCS status colour');
    problems.unless(seen.created === true, 'creating a file from the tree failed');
    problems.unless(seen.renamed === true, 'renaming from the context menu failed');
    return { fileOps: seen };
  },
};
