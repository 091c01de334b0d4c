import type { Desktop } from '../../desktop/desktop.ts';
import type { StatusItem } from '../../desktop/status-item.ts';
import { menuBar } from '../../shared/channels/app.ts';
import type { MenuBarSnapshot } from '../../shared/menu-bar.ts';
import type { Push } from '../channels/handlers.ts';
import { agentsMenu, type MenuActions } from './menu-bar-menu.ts';
import { statusGlyphs, statusIcons } from './status-glyphs.ts';

/** How long an opening menu waits for the page to look again. */
const FRESH_MS = 250;

/** The agents of all shells among the desktop's status icons, as the page last told of them. */
export class AgentsMenuBar {
  #snapshot: MenuBarSnapshot = { agents: [] };
  #waiting = new Set<() => void>();
  #item: StatusItem | null = null;
  /** What the menu says, but for what its agents tell while they work. */
  #rows = '';

  constructor(
    private desktop: Desktop,
    private push: Push,
  ) {}

  async start(): Promise<void> {
    const [glyphs, icons] = await Promise.all([statusGlyphs(), statusIcons()]);
    this.#item = await this.desktop.showStatusItem({
      id: 'tarvik',
      tooltip: 'Tarvik agents',
      icons,
      menu: async () => {
        await this.#refresh();
        return agentsMenu(this.#snapshot, this.#actions, glyphs);
      },
    });
    this.#count();
    // An answer would reach nobody. The next page tells anew.
    this.desktop.on('gone', () => {
      if (!this.desktop.page) this.publish({ agents: [] });
    });
  }

  publish(snapshot: MenuBarSnapshot): void {
    this.#snapshot = snapshot;
    this.#count();
    const { agents } = snapshot;
    const rows = JSON.stringify(agents.map((row) => (row.state === 'working' ? [row.id, row.worktree] : row)));
    if (rows !== this.#rows) this.#item?.menuChanged();
    this.#rows = rows;
    for (const wake of this.#waiting) wake();
  }

  #count(): void {
    const asking = this.#snapshot.agents.filter(({ state, question }) => state === 'asking' && question).length;
    if (this.#item) this.#item.label = asking ? String(asking) : '';
  }

  async #refresh(): Promise<void> {
    if (!this.desktop.page) return;
    this.push(menuBar.onRefresh);
    await new Promise<void>((resolve) => {
      const wake = () => {
        clearTimeout(timer);
        this.#waiting.delete(wake);
        resolve();
      };
      const timer = setTimeout(wake, FRESH_MS);
      this.#waiting.add(wake);
    });
  }

  #actions: MenuActions = {
    reveal: (terminalId) => {
      this.#actions.open();
      this.push(menuBar.onReveal, terminalId);
    },
    answer: (answer) => this.push(menuBar.onAnswer, answer),
    open: () => void this.desktop.window?.show().catch(() => {}),
    quit: () => void this.desktop.quit({ closes: true }),
  };
}
