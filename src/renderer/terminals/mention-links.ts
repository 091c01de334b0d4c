/** Makes links of the project's files that a terminal mentions. */
import type { IBufferRange, ILink, ILinkProvider, Terminal } from '@xterm/xterm';
import { afterRelease, isMarking } from './hyperlinks.ts';
import { findMentions, type FileMention, type MentionTarget } from './mentions.ts';
import { logicalLine } from './rows.ts';

export type MentionHooks = {
  enabled(id: string): boolean;
  /** The files that each path may mean. */
  resolve(id: string, paths: string[], folder?: string): Promise<ReadonlyMap<string, MentionTarget[]>>;
  open(target: MentionTarget, mention: FileMention): void;
  /** `end` is where the mention ends on screen. */
  hover(event: MouseEvent, mention: FileMention, targets: MentionTarget[], end: { x: number; y: number }): void;
  leave(): void;
};

export function mentionLinks(
  terminal: Terminal,
  id: string,
  hooks: () => MentionHooks | null,
  find: (text: string, above: Iterable<string>, row: number) => FileMention[] = findMentions,
): ILinkProvider {
  const linksIn = async (row: number): Promise<ILink[] | undefined> => {
    const mentions = hooks();
    if (!mentions?.enabled(id)) return undefined;
    const line = logicalLine(terminal.buffer.active, row - 1, terminal.cols);
    const top = line.cells[0]?.y ?? 0;
    const here = find(line.text, above(terminal, top), top).flatMap((mention) => {
      const range = line.rangeOf(mention.index, mention.text.length);
      return range.start.y <= row && row <= range.end.y ? [{ mention, range }] : [];
    });
    if (here.length === 0) return undefined;
    const pathsOf = ({ path, otherwise }: FileMention) => [path, ...(otherwise === undefined ? [] : [otherwise])];
    const paths = [...new Set(here.flatMap(({ mention }) => pathsOf(mention)))];
    const found = await mentions
      .resolve(id, paths, here[0]!.mention.folder)
      .catch(() => new Map<string, MentionTarget[]>());
    const links = here.flatMap(({ mention, range }): ILink[] => {
      const targets = pathsOf(mention).flatMap((path) => (found.get(path)?.length ? [found.get(path)!] : []))[0] ?? [];
      if (targets.length === 0) return [];
      const hover = (event: MouseEvent) => mentions.hover(event, mention, targets, endOf(terminal, range));
      return [
        {
          text: mention.text,
          range,
          decorations: { pointerCursor: true, underline: true },
          activate: (event) => {
            if (isMarking(terminal)) return;
            if (targets.length === 1) afterRelease(() => mentions.open(targets[0]!, mention));
            else hover(event);
          },
          hover,
          leave: () => mentions.leave(),
        },
      ];
    });
    return links.length > 0 ? links : undefined;
  };
  return { provideLinks: (row, callback) => void linksIn(row).then(callback) };
}

/** The rows over one, the nearest first. */
function* above({ buffer }: Terminal, y: number): Iterable<string> {
  for (let row = y - 1; row >= 0; row--) yield buffer.active.getLine(row)?.translateToString(true) ?? '';
}

/** In pixels of the window, in the middle of its line. */
function endOf(terminal: Terminal, { end }: IBufferRange): { x: number; y: number } {
  const screen = terminal.element!.querySelector('.xterm-screen')!.getBoundingClientRect();
  const row = end.y - terminal.buffer.active.viewportY - 0.5;
  return {
    x: screen.left + (end.x * screen.width) / terminal.cols,
    y: screen.top + (row * screen.height) / terminal.rows,
  };
}
