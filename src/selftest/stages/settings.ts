import type { Stage } from '../selftest.ts';

const PAGES = 'Appearance,Editor,Keymap,Tools,Agents,About';
const SURFACE = 'rgb(24, 25, 28)';
const TITLE = 'rgb(168, 173, 181)';
const GREEN = 'rgb(101, 185, 120)';

/** The settings change the window at once: its skin, a colour, a shortcut; and all of it can be taken back. */
export const settings: Stage = {
  needs: [],
  async run({ evaluate, problems }) {
    const seen = await evaluate('settings and rebinding a shortcut', async (hand) => {
      const { sleep, find, all, text, type } = hand;
      const until = <T>(check: () => T, tries = 40) => hand.until(check, tries, 100);
      const key = (init: KeyboardEventInit, target: EventTarget = document) =>
        target.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...init }));
      const chord = { code: 'KeyK', key: 'k', ctrlKey: true, altKey: true, shiftKey: true };
      const escape = async () => {
        key({ code: 'Escape', key: 'Escape' });
        await sleep(300);
      };
      const sheet = () => find('.sheet.settings');
      const open = () => {
        const mac = tarvik.platform === 'darwin';
        key(mac ? { code: 'Comma', key: ',', metaKey: true } : { code: 'KeyS', key: 's', ctrlKey: true, altKey: true });
        return until(sheet);
      };
      const page = (title: string) => all('.settings nav .page').find((button) => text(button) === title);
      const root = document.documentElement;
      const toolWindow = () => find('.tool-window');
      const radius = () => (toolWindow() ? getComputedStyle(toolWindow()!).borderTopLeftRadius : null);
      const stroke = () => (toolWindow() ? getComputedStyle(toolWindow()!, '::before').borderTopColor : null);

      try {
        localStorage.setItem('tarvik.offerTerminalSkin', 'yes');
      } catch {
        // The switch may be offered all the same.
      }
      if (!(await open())) return { error: 'Settings did not open from the keyboard' };
      const settingsPages = all('.settings nav .page').map(text);
      const appearance = page('Appearance');
      if (!appearance) return { error: 'the Appearance page was missing' };
      appearance.click();
      await sleep(200);
      const skin = await until(() => find('.settings .switch'));
      if (!skin) return { error: 'the Appearance page had no skin switch' };
      skin.click();
      await sleep(300);
      const worn = {
        skinAfter: root.dataset.skin,
        switchChecked: skin.getAttribute('aria-checked'),
        boxRadius: radius(),
        boxStroke: stroke(),
        uiFace: getComputedStyle(document.body).fontFamily,
      };
      const moving = document.getAnimations().filter((animation) => animation instanceof CSSTransition);
      await Promise.race([Promise.allSettled(moving.map((animation) => animation.finished)), sleep(2_000)]);
      const styleOf = (selector: string) => find(selector) && getComputedStyle(find(selector)!);
      const [tab, row] = [styleOf('.tab.active'), styleOf('.row.selected')];
      const inks = {
        tabOutline: tab?.boxShadow ?? null,
        tabFill: tab?.backgroundColor ?? null,
        tabInk: tab?.color ?? null,
        rowInk: row?.color ?? null,
        rowBlock: row?.backgroundColor ?? null,
      };
      const border = all('.swatch-row').find((candidate) => text(find('.swatch-label', candidate)) === 'Border');
      if (border) all('.swatch', border)[4]?.click();
      await sleep(250);
      const pickedStroke = stroke();
      find('.settings .reset-all')?.click();
      await sleep(150);
      skin.click();
      await sleep(300);
      const restored = { skinRestored: root.dataset.skin, radiusRestored: radius() };

      page('Keymap')!.click();
      await sleep(200);
      type((await until(() => find('.settings .filter')))!, 'Keyboard Shortcuts');
      await sleep(300);
      const listed = await until(() => find('.page-content .row'));
      if (!listed) return { error: 'the keymap page listed nothing' };
      const keys = () => find('.keys', listed)!;
      const beforeRebind = text(keys());
      keys().click();
      await sleep(150);
      const isCapturing = () => keys().classList.contains('capturing');
      const capturing = isCapturing();
      key({ code: 'ShiftLeft', key: 'Shift', shiftKey: true }, keys());
      await sleep(50);
      const stillCapturing = isCapturing();
      key(chord, keys());
      await sleep(300);
      const [afterRebind, resetOffered] = [text(keys()), text(find('.settings .reset-all')).includes('1')];
      await escape();
      const settingsClosed = !sheet();

      const shortcuts = () => all('.sheet h2').some((title) => text(title) === 'Keyboard Shortcuts');
      key(chord);
      const reboundChordRuns = Boolean(await until(shortcuts, 20));
      await escape();
      await open();
      const reset = find('.settings .reset-all') as HTMLButtonElement;
      reset.click();
      await sleep(300);
      const resetCleared = reset.disabled;
      await escape();
      key(chord);
      await sleep(500);
      const rebinding = { beforeRebind, capturing, stillCapturing, afterRebind, resetOffered, settingsClosed };
      const taken = { reboundChordRuns, resetCleared, defaultRestored: !shortcuts() };
      return { settingsPages, ...worn, ...inks, pickedStroke, ...restored, ...rebinding, ...taken };
    });
    if (seen.error !== undefined) {
      problems.push(seen.error);
      return seen;
    }
    const check = (condition: boolean, problem: string) => problems.unless(condition, problem);
    check(
      seen.settingsPages?.join() === PAGES,
      `settings showed ${JSON.stringify(seen.settingsPages)} rather than ${PAGES}`,
    );
    check(
      seen.skinAfter === 'terminal' && seen.switchChecked === 'true',
      'the Terminal UI switch did not put the window on the terminal skin',
    );
    check(seen.boxRadius === '0px', `a tool window kept its ${seen.boxRadius} corners under the terminal skin`);
    check(
      seen.pickedStroke !== seen.boxStroke && seen.pickedStroke === GREEN,
      `picking a border colour left the stroke at ${seen.pickedStroke}`,
    );
    check(
      seen.skinRestored === 'panels' && seen.radiusRestored !== '0px',
      'turning the switch off did not bring the panel skin back',
    );
    check(seen.uiFace?.includes('JetBrains Mono') === true, `the terminal skin left the interface in ${seen.uiFace}`);
    check(
      seen.rowBlock === TITLE && seen.rowInk === SURFACE,
      `a selected row was ${seen.rowInk} on ${seen.rowBlock} rather than reverse video`,
    );
    check(
      seen.tabOutline?.includes(TITLE) === true && seen.tabOutline.includes('inset'),
      `the selected tab was not outlined: ${seen.tabOutline}`,
    );
    check(seen.tabFill === 'rgba(0, 0, 0, 0)', `the selected tab was filled ${seen.tabFill} rather than outlined`);
    check(seen.tabInk !== SURFACE, 'the selected tab kept the inverted ink that goes with a fill');
    check(seen.stillCapturing, 'the shortcut field took a bare modifier for the binding');
    check(seen.afterRebind !== seen.beforeRebind, `the shortcut did not change: still ${seen.beforeRebind}`);
    check(seen.reboundChordRuns, 'the rebound chord was recorded but the window did not dispatch it');
    check(seen.resetCleared, 'resetting the keymap left changes behind');
    check(seen.defaultRestored, 'the rebound chord still ran after the keymap was reset');
    return seen;
  },
};
