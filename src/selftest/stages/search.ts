import type { Stage } from '../selftest.ts';

/** Text is found in the project and opened at its place, and the keys do what the keymap says. */
export const search: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate('search and keymap', async (hand) => {
      const { sleep, until, find, all, text, press, type } = hand;
      const popup = () => find('.dialog[aria-label="Find in Files"]');
      const enter = { code: 'Enter', key: 'Enter' };
      const escape = { code: 'Escape', key: 'Escape' };

      all('.stripe-button')
        .find((button) => button.title === 'Find')
        ?.click();
      if (!(await until(popup))) return { error: 'the Find button did not open the Find in Files popup' };
      press(escape, window);
      if (!(await until(() => !popup()))) return { error: 'Esc did not close the Find in Files popup' };

      press({ code: 'KeyF', key: 'f', primary: true, shift: true });
      const popupField = await until(() => find('.dialog .query input'));
      if (!popupField) return { error: 'Find in Files did not open from the keyboard' };
      press({ ...enter, primary: true }, popupField);
      const field = await until(() => find('.bottom-slot .find input'));
      if (!field) return { error: 'the Find popup did not move to the Find window' };
      const findTitle = find('.bottom-slot .tw-title')?.textContent ?? null;
      const findFocused = await until(() => document.activeElement === field, 12);

      type(field, 'greet');
      const matches = (await until(() => (all('.find .match').length > 0 ? all('.find .match') : null))) ?? [];
      const files = () => all('.find .file .fname').map(text);
      const found = {
        findTitle,
        findFocused,
        matchCount: matches.length,
        matchFile: files()[0] ?? null,
        summary: find('.find .summary')?.textContent ?? null,
        firstLine: matches[0] ? text(find('.line', matches[0])) : null,
      };
      matches[0]?.click();
      const openedTab = await until(() =>
        all('.tab.active .name')
          .map(text)
          .find((name) => name === 'app.js'),
      );
      const matchSelected = Boolean(await until(() => find('.monaco-editor .selected-text')));

      type(field, 'fixture');
      const spreadFiles = (await until(() => (files().length > 1 ? files() : null))) ?? [];
      type(find('.find .mask')!, '*.json');
      const allJson = () => files().length > 0 && files().every((name) => name.endsWith('.json'));
      const narrowedFiles = (await until(() => (allJson() ? files() : null))) ?? [];

      for (let time = 0; time < 2; time++) press({ code: 'ShiftLeft', key: 'Shift' });
      const palette = (await until(() => find('.dialog input'))) as HTMLInputElement | null;
      const palettePlaceholder = palette?.placeholder ?? null;
      const paletteTabs = all('.dialog .scope').length;
      if (palette) press(escape, palette);
      await sleep(300);
      const paletteClosed = !find('.dialog');

      const colours = () => {
        const editor = find('.monaco-editor .monaco-editor-background') ?? find('.monaco-editor');
        const background = (element: Element | null) => element && getComputedStyle(element).backgroundColor;
        return [background(find('header.toolbar')), background(editor)];
      };
      const [darkFrame, darkEditor] = colours();
      press({ code: 'Backquote', key: '`', primary: true });
      await sleep(500);
      const [frameAfterChord, editorAfterChord] = colours();

      const projectShows = () => all('.side-slot .tw-title').some((title) => text(title) === 'Project');
      const shown = projectShows();
      const mac = tarvik.platform === 'darwin';
      const toggleProject = async (wanted: boolean) => {
        press({ code: 'Digit1', key: '1', primary: mac, alt: !mac });
        if (await until(() => projectShows() === wanted, 8)) return true;
        // It was open without the keyboard: then the key leads there first.
        press({ code: 'Digit1', key: '1', primary: mac, alt: !mac });
        return until(() => projectShows() === wanted);
      };
      const flipped = await toggleProject(!shown);
      const flippedBack = await toggleProject(shown);

      return {
        ...found,
        openedTab,
        matchSelected,
        spreadFiles,
        narrowedFiles,
        paletteOpened: palette !== null,
        palettePlaceholder,
        paletteTabs,
        paletteClosed,
        projectShown: Boolean(flipped && flippedBack),
        darkFrame,
        darkEditor,
        frameAfterChord,
        editorAfterChord,
      };
    });

    const { narrowedFiles = [], matchCount, palettePlaceholder, paletteTabs } = seen;
    if (seen.error) problems.push(seen.error);
    problems.unless(seen.findTitle === 'Find', 'the Find tool window did not open');
    problems.unless(seen.findFocused, 'the Find field did not take focus');
    problems.unless(!(typeof matchCount === 'number' && matchCount < 1), 'content search found nothing');
    problems.unless(seen.matchFile === 'app.js', `content search listed ${seen.matchFile}, expected app.js`);
    problems.unless(seen.openedTab === 'app.js', `clicking a match opened ${seen.openedTab}, expected app.js`);
    problems.unless(seen.matchSelected, 'opening a match did not select it in the editor');
    problems.unless((seen.spreadFiles?.length ?? 0) >= 2, 'a query spanning several file types matched only one');
    problems.unless(
      narrowedFiles.length > 0 && narrowedFiles.every((name) => name.endsWith('.json')),
      `the file mask did not narrow the results: ${JSON.stringify(narrowedFiles)}`,
    );
    problems.unless(seen.paletteOpened, 'double Shift did not open Search Everywhere');
    problems.unless(seen.paletteClosed, 'Escape did not close the palette');
    problems.unless(
      seen.paletteOpened !== true || (palettePlaceholder === 'Search files by name' && paletteTabs === 0),
      `double Shift should open a file search with no tabs: placeholder ${JSON.stringify(palettePlaceholder)}, tabs ${paletteTabs}`,
    );
    problems.unless(seen.projectShown, 'the Project tool window shortcut does not toggle it');
    problems.unless(seen.darkFrame === 'rgb(9, 10, 11)', `frame is ${seen.darkFrame}, expected the frame tone #090A0B`);
    problems.unless(
      seen.frameAfterChord === seen.darkFrame && seen.editorAfterChord === seen.darkEditor,
      'something still switches the scheme away from dark',
    );
    problems.unless(seen.darkEditor !== 'rgb(255, 255, 255)', 'the editor surface is white');
    return seen;
  },
};
