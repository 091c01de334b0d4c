/** Makes links of the project's files that a coding agent mentions in its terminal. */
import type { IBuffer, ILink, ILinkProvider, Terminal } from '@xterm/xterm';
import { findMentions, type FileMention, type MentionTarget } from './mentions.ts';

export type MentionHooks = {
  /** Only where an agent runs: a person's own output is full of names that mean nothing. */
  enabled(id: string): boolean;
  /** The files that each path may mean. */
  resolve(id: string, paths: string[]): Promise<ReadonlyMap<string, MentionTarget[]>>;
  open(target: MentionTarget, mention: FileMention): void;
  hover(event: MouseEvent, mention: FileMention, targets: MentionTarget[]): void;
  leave(): void;
};

type Cell = { x: number; y: number; end: number };

/** No path is longer: of a line that fills thousands of rows only the part around the pointer is looked at. */
const REACH = 1_024;

/** A line that may be wrapped over several rows, and the cell of each unit of its text. */
function logicalLine(buffer: IBuffer, row: number, columns: number): { text: string; cells: Cell[] } {
  const reach = Math.ceil(REACH / columns);
  let y = row;
  while (y > Math.max(0, row - reach) && buffer.getLine(y)?.isWrapped) y -= 1;
  let text = '';
  const cells: Cell[] = [];
  do {
    const line = buffer.getLine(y);
    for (let x = 0; line && x < line.length; x++) {
      const cell = line.getCell(x)!;
      if (cell.getWidth() === 0) continue;
      const letters = cell.getChars() || ' ';
      text += letters;
      for (let unit = 0; unit < letters.length; unit++) cells.push({ x: x + 1, y: y + 1, end: x + cell.getWidth() });
    }
    y += 1;
  } while (y <= row + reach && buffer.getLine(y)?.isWrapped);
  return { text, cells };
}

export function mentionLinks(terminal: Terminal, id: string, hooks: () => MentionHooks | null): ILinkProvider {
  return {
    async provideLinks(row, callback) {
      const mentions = hooks();
      if (!mentions?.enabled(id)) return callback(undefined);
      const { text, cells } = logicalLine(terminal.buffer.active, row - 1, terminal.cols);
      const here = findMentions(text).flatMap((mention) => {
        const [first, last] = [cells[mention.index]!, cells[mention.index + mention.text.length - 1]!];
        return first.y <= row && row <= last.y ? [{ mention, first, last }] : [];
      });
      if (here.length === 0) return callback(undefined);
      const paths = [...new Set(here.map(({ mention }) => mention.path))];
      const found = await mentions.resolve(id, paths).catch(() => new Map<string, MentionTarget[]>());
      const links = here.flatMap(({ mention, first, last }): ILink[] => {
        const targets = found.get(mention.path) ?? [];
        if (targets.length === 0) return [];
        return [
          {
            text: mention.text,
            range: { start: { x: first.x, y: first.y }, end: { x: last.end, y: last.y } },
            decorations: { pointerCursor: true, underline: true },
            activate: (event) =>
              targets.length === 1 ? mentions.open(targets[0]!, mention) : mentions.hover(event, mention, targets),
            hover: (event) => mentions.hover(event, mention, targets),
            leave: () => mentions.leave(),
          },
        ];
      });
      callback(links.length > 0 ? links : undefined);
    },
  };
}
