import type { TarvikBridge } from '../shared/channels.ts';

/** The page's own, for the functions that run there. */
declare global {
  var tarvik: TarvikBridge;
}

interface Key {
  code: string;
  key: string;
  /** Command on macOS, Control elsewhere. */
  primary?: boolean;
  shift?: boolean;
  alt?: boolean;
  /** Some editors read only the number that keys had of old. */
  keyCode?: number;
}

/**
 * What a script in the page needs to act as a person does. It travels to the page as text, as every function given
 * to `evaluate` does: such a function sees its arguments and the page, and nothing of the file it stands in.
 */
function makeHand() {
  const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

  /** At least so long: on a busy machine until the page has nothing left to do and the main process has answered. */
  async function sleep(ms: number): Promise<void> {
    await pause(ms);
    await tarvik.about();
    await new Promise<void>((resolve) => requestIdleCallback(() => resolve(), { timeout: 2_000 }));
  }

  /** The first truthy answer; null after so many tries, and four times as many in all: the machine may be busy. */
  async function until<T>(check: () => T | Promise<T>, tries = 40, ms = 250): Promise<NonNullable<T> | null> {
    for (let attempt = 0; attempt < 4 * tries; attempt++) {
      const found = await check();
      if (found) return found;
      await pause(ms);
    }
    return null;
  }

  const find = (selector: string, within: ParentNode = document) => within.querySelector<HTMLElement>(selector);
  const all = (selector: string, within: ParentNode = document) => [...within.querySelectorAll<HTMLElement>(selector)];
  const text = (element: Element | null | undefined) => element?.textContent?.trim() ?? '';

  function press({ primary = false, shift = false, alt = false, ...key }: Key, target: EventTarget = document) {
    const mac = tarvik.platform === 'darwin';
    const modifiers = { shiftKey: shift, altKey: alt, metaKey: primary && mac, ctrlKey: primary && !mac };
    for (const type of ['keydown', 'keyup'])
      target.dispatchEvent(new KeyboardEvent(type, { bubbles: true, cancelable: true, ...key, ...modifiers }));
  }

  /** Through the field's own setter, so that the page's binding sees the change. */
  function type(field: Element, value: string) {
    const prototype = field instanceof HTMLTextAreaElement ? HTMLTextAreaElement : HTMLInputElement;
    Object.getOwnPropertyDescriptor(prototype.prototype, 'value')!.set!.call(field, value);
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  }

  function rightClick(element: Element, x: number, y: number) {
    const { left, top } = element.getBoundingClientRect();
    const at = { clientX: Math.round(left + x), clientY: Math.round(top + y) };
    element.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, button: 2, ...at }));
  }

  const centre = (element: Element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    return { x: left + width / 2, y: top + height / 2 };
  };

  /** Drags something there in steps that the page can follow. Answers whether it showed where that would land. */
  async function drag(source: Element, { x, y }: { x: number; y: number }): Promise<boolean> {
    const from = centre(source);
    const send = (target: EventTarget, kind: string, share: number) => {
      const at = { clientX: from.x + (x - from.x) * share, clientY: from.y + (y - from.y) * share };
      const held = { pointerId: 1, button: 0, buttons: 1, isPrimary: true };
      target.dispatchEvent(new PointerEvent(kind, { bubbles: true, cancelable: true, ...held, ...at }));
    };
    let previewed = false;
    send(source, 'pointerdown', 0);
    await sleep(40);
    for (const share of [0.2, 0.5, 0.8, 1]) {
      send(window, 'pointermove', share);
      await sleep(40);
      previewed ||= find('.drop-preview') !== null;
    }
    send(window, 'pointerup', 1);
    await sleep(320);
    return previewed;
  }

  /** Brings a tool window to the front. Its button is a toggle: one that is pressed stays as it is. */
  async function show(title: string): Promise<boolean> {
    const button = all('.stripe-button').find((candidate) => candidate.title === title);
    if (!button) return false;
    if (button.getAttribute('aria-pressed') !== 'true') {
      button.click();
      await sleep(400);
    }
    return true;
  }

  /** Runs an action through Find Action, the way to what has no button. */
  async function action(title: string): Promise<boolean> {
    press({ code: 'KeyA', key: 'a', primary: true, shift: true });
    const field = await until(() => find('.dialog input'), 20, 100);
    if (!field) return false;
    type(field, title);
    await sleep(300);
    const result = find('.dialog .result');
    result?.click();
    if (result) await sleep(400);
    return result !== null;
  }

  /** Opens a page of Settings, and leaves it open. */
  async function settings(page: string): Promise<void> {
    if (!find('.settings')) find('.stripe-button[title="Settings"]')?.click();
    await until(() => find('.settings'), 20, 100);
    all('.settings .page')
      .find((button) => text(button) === page)
      ?.click();
    await sleep(300);
  }

  async function leaveSettings(): Promise<void> {
    find('.settings .dismiss')?.click();
    await until(() => !find('.settings'), 20, 100);
  }

  /** Chooses a theme in Settings; answers the one that was chosen before. */
  async function pickTheme(label: string): Promise<string | null> {
    await settings('Appearance');
    const themes = all('.settings .theme');
    const labelOf = (theme: Element | undefined) => text(theme && find('.theme-label', theme));
    const before = labelOf(themes.find((theme) => theme.getAttribute('aria-checked') === 'true'));
    themes.find((theme) => labelOf(theme) === label)?.click();
    await sleep(300);
    return before || null;
  }

  /** Makes a file through the project tree. Answers what was there instead when the tree asks for no name. */
  async function newFile(name: string) {
    if (!find('.tree-root')) await show('Project');
    await until(() => find('.tree-root .row'));
    find('.tw-action[title="New File"]')?.click();
    const field = await until(() => find('.tree-root input'));
    if (!field) {
      return {
        error: 'no inline input appeared for New File',
        diagProject: find('.stripe-button[title="Project"]')?.getAttribute('aria-pressed') ?? 'no button',
        diagTree: find('.tree-root') !== null,
        diagRows: all('.tree-root .row').length,
        diagActions: all('.tw-action').map((action) => action.title),
        diagDialog: find('.dialog') !== null,
        diagSelected: text(find('.tree-root .selected')) || null,
      };
    }
    type(field, name);
    press({ code: 'Enter', key: 'Enter' }, field);
    return null;
  }

  /** A file in the list of the Commit window. */
  const changeRow = (name: string) =>
    all('.side-slot .change').find((row) => text(find('.name', row)) === name) ?? null;

  /** The checkouts in the panel of workspaces, as drawn. */
  const rows = () => all('.side-slot .item:not(.pending, .chat-item) .worktree');
  const nameOf = (row: Element) => text(find('.name', row));
  const rowFor = (name: string) => rows().find((row) => nameOf(row) === name) ?? null;
  /** No checkout is being opened or removed. */
  const panelIsSettled = () => !find('.side-slot .item[aria-busy="true"]');

  /** As `until`, with the window come back to before each look: lists are then read again. */
  const settle = <T>(check: () => T | Promise<T>) =>
    until(
      async () => {
        window.dispatchEvent(new FocusEvent('focus'));
        await pause(300);
        return check();
      },
      40,
      100,
    );

  const closeMenu = () => (find('.menu[role="menu"]')?.previousElementSibling as HTMLElement | null)?.click();

  /** Opens the menu of an element; answers what it offers and leaves it open. */
  async function menuLabels(target: Element): Promise<string[]> {
    rightClick(target, 30, 8);
    await until(() => find('.menu[role="menu"] .item'), 10, 100);
    return all('.menu[role="menu"] .item').map(text);
  }

  /** Answers whether the menu had that entry, which was then chosen. */
  async function menuOn(target: Element, label: string): Promise<boolean> {
    await menuLabels(target);
    const entry = all('.menu[role="menu"] .item').find((item) => text(item) === label);
    if (entry) entry.click();
    else closeMenu();
    await sleep(entry ? 250 : 150);
    return entry !== undefined;
  }

  /** Moves the window back to the repository's own checkout. */
  async function leaveWorktree(): Promise<boolean> {
    const own = async () => (await tarvik.worktrees.list()).find((row) => row.main);
    const main = await own();
    if (!main || main.active) return main !== undefined;
    for (let attempt = 0; attempt < 40; attempt++) {
      const row = all('.side-slot .item:not(.chat-item) .worktree').find(
        (candidate) => text(find('.name', candidate)) === main.name,
      );
      const open = row && find('.open', row);
      if (open instanceof HTMLButtonElement && !open.disabled) {
        open.click();
        await sleep(900);
        if ((await own())?.active) return true;
      }
      await sleep(250);
    }
    return false;
  }

  /** Opens a shell in a pane and answers its id once it is drawn: others may stand there already. */
  async function shell(pane?: Element): Promise<string | null> {
    const button = await until(() => (pane ? find('.new-tab', pane) : find('[data-pane-group] .new-tab')), 50, 100);
    if (!button) return null;
    const before = new Set((await tarvik.terminal.list()).map(({ id }) => id));
    button.click();
    for (let attempt = 0; attempt < 100; attempt++) {
      await sleep(100);
      const fresh = (await tarvik.terminal.list()).find(({ id }) => !before.has(id));
      if (fresh && find('.terminal .xterm-rows')) return fresh.id;
    }
    return null;
  }

  return {
    sleep,
    until,
    find,
    all,
    text,
    press,
    type,
    rightClick,
    centre,
    drag,
    show,
    action,
    settings,
    leaveSettings,
    pickTheme,
    newFile,
    changeRow,
    rows,
    nameOf,
    rowFor,
    panelIsSettled,
    settle,
    closeMenu,
    menuLabels,
    menuOn,
    leaveWorktree,
    shell,
  };
}

export type Hand = ReturnType<typeof makeHand>;

/** Makes the hand in a page that has none yet. */
const PRELUDE = `globalThis.__smoke ??= (${makeHand})();`;

/** The text that runs a function in the page, with the hand and such arguments as JSON can carry. */
export function scriptOf<A extends unknown[]>(run: (hand: Hand, ...args: A) => unknown, ...args: A): string {
  return `${PRELUDE}\n(${run})(__smoke, ...${JSON.stringify(args)})`;
}
