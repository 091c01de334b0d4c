import type { Stage } from '../selftest.ts';

/** A file is copied in the project tree, twice to the same place, and a picture shows itself. */
export const media: Stage = {
  needs: ['git', 'clean'],
  async run({ evaluate, problems, page, folder }) {
    await page.focus();
    const seen = await evaluate(
      'clipboard, autosave and media',
      async ({ sleep, until, find, all, text, rightClick, show }, folder) => {
        const failures: string[] = [];
        addEventListener('unhandledrejection', ({ reason }) => failures.push(String(reason?.message ?? reason)));
        addEventListener('error', ({ message }) => failures.push(`error: ${message}`));

        if (!find('.tree-root')) await show('Project');
        const rowOf = (name: string) => all('.tree-root .row').find((row) => text(row).includes(name));
        const choose = async (row: Element | undefined, label: string) => {
          if (!row) return false;
          rightClick(row, 40, 10);
          const item = await until(() => all('.menu .item').find((candidate) => text(candidate).startsWith(label)));
          item?.click();
          await sleep(300);
          return item !== null;
        };
        const content = async (path: string) => {
          const read = await tarvik.readFile(`${folder}/${path}`);
          return read.error ? null : read.content;
        };

        await until(() => find('.tree-root .row'));
        const script = rowOf('app.js');
        if (!script) return { error: 'app.js is not in the tree' };
        const copied = await choose(script, 'Copy');
        const pasted = await choose(rowOf('mobile'), 'Paste');
        await sleep(600);
        const pastedOnDisk = Boolean(await content('mobile/app.js'));
        await choose(rowOf('mobile'), 'Paste');
        await sleep(600);
        const collisionRenamed = (await content('mobile/app copy.js')) !== null;

        const logo = rowOf('logo.png');
        if (!logo) return { error: 'logo.png is not in the tree' };
        logo.click();
        const picture = (await until(() => find('.media img'))) as HTMLImageElement | null;
        const mediaWidth = picture && (await until(() => picture.naturalWidth, 20));
        return {
          copied,
          pasted,
          pastedOnDisk,
          collisionRenamed,
          failures,
          mediaMounted: picture !== null,
          mediaHost: picture && new URL(picture.src).hostname.split('.')[0]!,
          mediaWidth,
          mediaFacts: all('.media .fact').map(text),
        };
      },
      folder!,
    );
    const { failures = [] } = seen;
    if (seen.error) problems.push(seen.error);
    problems.unless(seen.copied, 'the tree has no Copy command');
    problems.unless(seen.pasted, 'the tree has no Paste command');
    problems.unless(seen.pastedOnDisk, 'a pasted file did not appear on disk');
    problems.unless(seen.collisionRenamed, 'pasting twice did not produce a second, renamed copy');
    problems.unless(failures.length === 0, `the renderer threw: ${failures.join('; ')}`);
    problems.unless(seen.mediaMounted, 'opening a PNG did not show a preview');
    problems.unless(
      seen.mediaHost === 'media',
      `the preview loaded from ${seen.mediaHost}, not where media are served`,
    );
    problems.unless(seen.mediaWidth === 2, `the preview decoded to width ${seen.mediaWidth}, expected 2`);
    return seen;
  },
};
