import type { Stage } from '../selftest.ts';

/** The page came up with its frame, its fonts and the colours of the dark theme. */
export const render: Stage = {
  needs: [],
  async run({ evaluate, problems }) {
    const seen = await evaluate('render', async ({ find, until }) => {
      // On a busy machine the first screen comes late.
      await until(() => find('.welcome') && document.body.innerText.trim().length >= 20);
      await document.fonts.ready;
      // Asked for by name: `check` says yes to fonts that do not exist, and the first screen may use neither.
      const loads = async (family: string) =>
        (await document.fonts.load(`13px "${family}"`).catch(() => [])).length > 0;
      const background = (element: Element | null) => element && getComputedStyle(element).backgroundColor;
      return {
        mounted: Boolean(find('#app')?.firstElementChild),
        hasToolbar: Boolean(find('header.toolbar')),
        hasStatusbar: Boolean(find('footer.statusbar')),
        hasWelcome: Boolean(find('.welcome')),
        bridge: typeof tarvik === 'object' && tarvik !== null,
        bodyText: document.body.innerText.trim().length,
        uiFont: getComputedStyle(document.body).fontFamily.split(',')[0]!.replaceAll('"', ''),
        sectionBg: background(document.body),
        toolbarBg: background(find('header.toolbar')),
        monoLoaded: await loads('JetBrains Mono'),
        uiLoaded: await loads('Inter'),
      };
    });
    const { uiFont, sectionBg, toolbarBg } = seen;
    problems.unless(seen.mounted, 'the page did not mount into its root element');
    problems.unless(seen.bridge, 'the page has no bridge to the program');
    problems.unless(seen.hasToolbar, 'no main toolbar rendered');
    problems.unless(seen.hasStatusbar, 'no status bar rendered');
    problems.unless(seen.hasWelcome, 'welcome screen did not render');
    problems.unless(seen.bodyText >= 20, 'the window is visually empty');
    problems.unless(uiFont === 'Inter', `UI font is "${uiFont}", expected Inter`);
    problems.unless(seen.monoLoaded, 'JetBrains Mono did not load');
    problems.unless(seen.uiLoaded, 'Inter did not load');
    problems.unless(sectionBg === 'rgb(24, 25, 28)', `the section surface is ${sectionBg}, expected #18191C`);
    problems.unless(
      toolbarBg === 'rgb(9, 10, 11)',
      `toolbar background is ${toolbarBg}, expected the frame tone #090A0B`,
    );
    return seen;
  },
};
