import type { Hand } from './hand.ts';

/** One state of the window to be drawn, as the environment names it. */
export interface Scene {
  folder: string;
  file?: string;
  tool?: string;
  find?: string;
  worktrees?: string;
  skin?: string;
  popup?: string;
  query?: string;
}

/** Runs in the page. A step whose element never shows up is left out, and the picture shows what there is. */
export async function setScene(hand: Hand, scene: Scene): Promise<void> {
  const { sleep, find, all, text, press, type, rightClick } = hand;
  const TRIES = 60;
  const wait = <T>(check: () => T | Promise<T>, tries = TRIES) => hand.until(check, tries, 250);
  const click = async (selector: string, tries = TRIES, within: ParentNode = document) => {
    const element = await wait(() => find(selector, within), tries);
    element?.click();
    return element;
  };
  const bring = async (title: string) => {
    await wait(() => all('.stripe-button').some((button) => button.title === title));
    await hand.show(title);
  };
  const menu = () => wait(() => find('.menu'));
  const menuOn = async (selector: string, x: number, y: number) => {
    const element = await wait(() => find(selector));
    if (element) rightClick(element, x, y);
    await menu();
  };
  const paletteField = () => wait(() => find('.dialog input'));
  const findAction = async (title: string) => {
    press({ code: 'KeyA', key: 'a', primary: true, shift: true });
    const field = await paletteField();
    if (field) type(field, title);
    await sleep(300);
    find('.dialog .result')?.click();
  };
  const terminalText = (within: ParentNode = document) => text(find('.xterm-rows', within));
  /** In a shell of our own: an agent may run in any other, or a command half typed. */
  const write = async (command: string, pane?: Element) => {
    const id = await hand.shell(pane);
    await wait(() => terminalText(pane), 80);
    if (id) tarvik.terminal.write(id, `${command}\r`);
  };
  const paneGroup = (index: number) => all('[data-pane-group]')[index] ?? null;
  const isFile = (row: Element) => find('.twisty', row)?.classList.contains('empty') ?? false;

  async function openFolder() {
    const leaf = scene.folder.split('/').filter(Boolean).at(-1) ?? scene.folder;
    const rows = () => all('.project-row');
    await wait(() => rows().length > 0);
    const named = (name: string) => rows().find((row) => row.textContent?.includes(name));
    (named(scene.folder) ?? named(leaf) ?? rows()[0])?.click();
  }

  /** An entry of a folder in the tree: others of its name may stand elsewhere, and only what is in view is drawn. */
  function entryIn(folder: HTMLElement | null, name: string, level: number) {
    folder?.scrollIntoView({ block: 'start' });
    const rows = all('.tree-root .row');
    return rows
      .slice(folder ? rows.indexOf(folder) + 1 : 0)
      .find((row) => row.ariaLevel === String(level) && text(find('.name', row)) === name);
  }

  async function openFile() {
    // The tree is the way to files, and a new profile does not show it.
    await bring('Project');
    await wait(() => find('.tree-root .row'));
    const first = all('.tree-root .row').find(isFile);
    let file: HTMLElement | null = null;
    const segments = scene.file ? scene.file.split('/') : [];
    for (const [index, segment] of segments.entries()) {
      const folder: HTMLElement | null = file;
      file = await wait(() => entryIn(folder, segment, index + 1), 20);
      if (!file) break;
      if (index === segments.length - 1) break;
      if (file.ariaExpanded !== 'true') file.click();
      await sleep(250);
    }
    (file ?? first)?.click();
    await wait(() => text(find('.monaco-editor .view-lines')));
  }

  async function bringTool(title: string) {
    if (title !== 'Terminal') await bring(title);
    if (title === 'Find') {
      if (scene.find) {
        const field = await wait(() => find('.find-popup input, .tool-window .find input, .dialog input'));
        if (field) type(field, scene.find);
        await sleep(1_200);
      } else await sleep(1_500);
    } else if (title === 'Git') {
      await click('.log .list .commit');
      await sleep(1_500);
    } else if (title === 'Workspaces' || title === 'Worktrees') {
      await wait(() => find('.side-slot .worktree'));
      if (scene.worktrees) {
        await click('.side-slot .head-actions [title="Side by side"]');
        // A login shell in each worktree has to come to its prompt.
        await sleep(4_000);
      }
    } else if (title === 'Terminal') {
      await write('git status --short; git --version');
      find('.xterm-helper-textarea')?.focus();
      await sleep(2_500);
    } else await sleep(1_500);
  }

  async function setSkin(skin: string) {
    try {
      // The switch is offered only to those who know of it.
      localStorage.setItem('tarvik.offerTerminalSkin', 'yes');
    } catch {
      // Then the switch may still be there.
    }
    if (tarvik.platform === 'darwin') press({ code: 'Comma', key: ',', primary: true });
    else press({ code: 'KeyS', key: 's', primary: true, alt: true });
    (await wait(() => all('.settings .page').find((page) => text(page) === 'Appearance'), 20))?.click();
    const button = await wait(() => find('.settings .switch'), 20);
    if (button && (button.getAttribute('aria-checked') === 'true') !== (skin === 'terminal')) {
      button.click();
      await sleep(300);
    }
    if (scene.popup === 'settings') return;
    find('.settings .dismiss')?.click();
    await sleep(500);
  }

  const layoutPreset = async () => {
    await click('.layout-menu .icon-button');
    return wait(() => all('.choice').find((choice) => choice.title.includes('2 by 2')));
  };

  async function dragFileToPane(index: number) {
    const rows = all('.side-slot .row').filter(isFile);
    const row = rows[1] ?? rows[0];
    const pane = paneGroup(index);
    if (!row || !pane) return;
    await hand.drag(row, hand.centre(pane));
  }

  /** Each popup's steps, and how long its surface takes to settle. */
  const popups: Record<string, [settle: number, open: () => Promise<unknown>]> = {
    palette: [
      700,
      async () => {
        for (let time = 0; time < 2; time++) press({ code: 'ShiftLeft', key: 'Shift' });
        const field = await paletteField();
        if (field && scene.query) type(field, scene.query);
      },
    ],
    keymap: [
      500,
      async () => {
        await findAction('Keyboard Shortcuts');
        await wait(() => find('.sheet'));
      },
    ],
    settings: [
      500,
      async () => {
        if (!find('.sheet.settings')) await click('.stripe-button[title="Settings"]');
        await wait(() => find('.sheet.settings'));
      },
    ],
    'tree-menu': [400, () => menuOn('.side-slot .row', 40, 10)],
    'editor-find': [
      600,
      async () => {
        await click('.monaco-editor .view-line');
        await sleep(300);
        const input = find('.monaco-editor textarea.inputarea');
        input?.focus();
        if (input) press({ code: 'KeyF', key: 'f', primary: true, keyCode: 70 }, input);
        const field = await wait(() => find('.find-bar input'));
        const query = scene.find ?? 'function';
        if (field && query) type(field, query);
        find('.find-bar .disclose')?.click();
      },
    ],
    'editor-menu': [400, () => menuOn('.monaco-editor .view-line', 30, 8)],
    'tab-menu': [400, () => menuOn('.tab', 20, 10)],
    'worktree-agent': [
      400,
      async () => {
        await bring('Workspaces');
        await click('.side-slot .new-worktree.live');
        await click('.dialog.create .agent-menu .widget');
        await wait(() => find('.agent-menu .popup'));
      },
    ],
    'branch-actions': [
      400,
      async () => {
        await click('.branch-widget .widget');
        await click('.entry:not(.current)');
        await wait(() => find('[role="menu"]'));
      },
    ],
    outgoing: [
      500,
      async () => {
        await bring('Commit');
        await click('.outgoing .outgoing-row');
        await wait(() => find('.commit-file'));
      },
    ],
    'commit-view': [700, () => bring('Commit')],
    'git-log': [
      500,
      async () => {
        await bring('Git');
        await click('.log .list .commit');
        await wait(() => find('.detail .files .file'));
      },
    ],
    diff: [
      1_500,
      async () => {
        await bring('Commit');
        await click('.commit .change .open');
        await wait(() => find('.diff .surface'), 40);
      },
    ],
    'layout-menu': [400, layoutPreset],
    panes: [
      1_800,
      async () => {
        const preset = await layoutPreset();
        if (!preset) return;
        preset.click();
        await sleep(500);
        await dragFileToPane(1);
        for (const pane of [paneGroup(2), paneGroup(3)]) if (pane) await write('git status --short', pane);
      },
    ],
    'term-select': [
      600,
      async () => {
        await write('echo select me with the keyboard');
        await sleep(1_500);
        const input = find('.xterm-helper-textarea');
        input?.focus();
        for (const key of ['ArrowUp', 'ArrowUp', 'Home'])
          if (input) press({ code: key, key, shift: true, keyCode: key === 'Home' ? 36 : 38 }, input);
        await sleep(400);
      },
    ],
    'term-split': [
      1_600,
      async () => {
        await write('git status --short');
        await click('.pane-act[title="Split Right"]');
        const second = await wait(() => paneGroup(1));
        if (second) await write('git status --short', second);
      },
    ],
    'commit-selected': [
      900,
      async () => {
        await bring('Commit');
        const link = () => find('.select-row .link');
        const isAll = () => text(link()) === 'Unselect all';
        await wait(link);
        if (isAll()) return;
        link()?.click();
        await wait(isAll);
      },
    ],
    'commit-menu': [
      400,
      async () => {
        await bring('Git');
        await menuOn('.log .commit', 60, 10);
      },
    ],
    history: [
      500,
      async () => {
        await bring('Commit');
        const open = await wait(() => find('.change .open'));
        const change = open?.closest('.change');
        // Staging a file gives the history an entry to show.
        const first = change && find('input[type="checkbox"], .check, button', change);
        if (first && first !== open) first.click();
        await sleep(600);
        await findAction('History Tool Window');
      },
    ],
    suggest: [
      400,
      async () => {
        // What is about to be typed is for the picture alone.
        if (localStorage.getItem('tarvik.autosave') !== 'off') await hand.action('Toggle Autosave');
        const slot = await wait(() => find('[data-pane-group] .slot:not(.hidden):has(.view-line)'));
        const lines = slot ? all('.monaco-editor .view-line', slot) : [];
        const line = lines.at(-2) ?? lines.at(-1);
        if (!slot || !line) return;
        const { left, top, height } = line.getBoundingClientRect();
        const at = { clientX: left + 20, clientY: top + height / 2, button: 0, buttons: 1 };
        for (const kind of ['mousedown', 'mouseup', 'click'])
          line.dispatchEvent(new MouseEvent(kind, { bubbles: true, cancelable: true, ...at }));
        find('textarea.inputarea', slot)?.focus();
      },
    ],
    branches: [
      400,
      async () => {
        await click('.branch-widget .widget');
        await menu();
      },
    ],
  };
  const terminal: (typeof popups)[string] = [
    800,
    async () => {
      press({ code: 'KeyT', key: 't', primary: true, shift: true });
      await wait(() => terminalText(), 80);
    },
  ];

  await openFolder();
  await openFile();
  if (scene.tool) await bringTool(scene.tool);
  if (scene.skin) await setSkin(scene.skin);
  const popup = popups[scene.popup ?? ''] ?? (scene.popup?.startsWith('term') ? terminal : null);
  if (popup) {
    const [settle, open] = popup;
    await open();
    await sleep(settle);
  }
  await sleep(600);
}

/** Runs in the page, after its picture was taken: takes back what the scene has changed in the files and in git. */
export async function clearScene({ until, find, press }: Hand, { popup }: Scene): Promise<void> {
  if (popup === 'history' || popup === 'commit-selected') press({ code: 'KeyZ', key: 'z', primary: true });
  if (popup !== 'suggest') return;
  const input = find('[data-pane-group] .slot:not(.hidden) textarea.inputarea');
  press({ code: 'Escape', key: 'Escape', keyCode: 27 }, input ?? document);
  await until(() => {
    if (!find('.tab.active .unsaved')) return true;
    press({ code: 'KeyZ', key: 'z', primary: true, keyCode: 90 }, input ?? document);
    return false;
  });
}
