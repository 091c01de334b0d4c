import { homedir } from 'node:os';
import type { Page } from '../../desktop/channels.ts';
import type { terminal, terminalLine } from '../../shared/channels/terminals.ts';
import type { Root } from '../root.ts';
import { absolutePath, textOf, textsOf } from './arguments.ts';
import type { Handlers } from './handlers.ts';

export function terminalHandlers({ daemons, terminals, workspace }: Root): Handlers<typeof terminal> {
  /** A page that was loaded anew before it had the answer starts that shell again. */
  async function endUnheard(page: Page, id: string): Promise<void> {
    await page.keepUp();
    if (page.gone) terminals.kill(id);
  }
  return {
    async create(cwd, title) {
      const folder = absolutePath(cwd) ?? workspace.rootPath ?? homedir();
      const created = await terminals.create(folder, textOf(title) ?? undefined);
      if (created.ok) setImmediate(() => void endUnheard(this.page, created.session.id));
      return created;
    },
    list: () => terminals.list(),
    async activity() {
      const rows = await terminals.activity();
      daemons.noteShells(rows.some(({ builds }) => builds));
      return rows;
    },
    kill: (id) => terminals.kill(id),
    end: (ids) => terminals.end(textsOf(ids)),
  };
}

export function terminalLineHandlers({ desktop, terminals }: Root): Handlers<typeof terminalLine> {
  return {
    // Only the main window draws shells; a line lets its page type into every one of them.
    connect() {
      if (this.page === desktop.page) terminals.connect(this.page);
    },
  };
}
