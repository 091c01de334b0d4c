/** Makes links of the project's files that a terminal mentions. */
import type { IBufferRange, ILink, ILinkProvider, Terminal } from '@xterm/xterm';
import { isMarking } from './hyperlinks.ts';
import { findMentions, type FileMention, type MentionTarget } from './mentions.ts';
import { logicalLine } from './rows.ts';

export type MentionHooks = {
  enabled(id: string): boolean;
  /** The files that each path may mean. */
  resolve(id: string, paths: string[]): Promise<ReadonlyMap<string, MentionTarget[]>>;
  open(target: MentionTarget, mention: FileMention): void;
  /** `end` is where the mention ends on screen. */
  hover(event: MouseEvent, mention: FileMention, targets: MentionTarget[], end: { x: number; y: number }): void;
  leave(): void;
};

export function mentionLinks(
  terminal: Terminal,
  id: string,
  hooks: () => MentionHooks | null,
  find = findMentions,
): ILinkProvider {
  return {
    async provideLinks(row, callback) {
      const mentions = hooks();
      if (!mentions?.enabled(id)) return callback(undefined);
      const line = logicalLine(terminal.buffer.active, row - 1, terminal.cols);
      const here = find(line.text).flatMap((mention) => {
        const range = line.rangeOf(mention.index, mention.text.length);
        return range.start.y <= row && row <= range.end.y ? [{ mention, range }] : [];
      });
      if (here.length === 0) return callback(undefined);
      const paths = [...new Set(here.map(({ mention }) => mention.path))];
      const found = await mentions.resolve(id, paths).catch(() => new Map<string, MentionTarget[]>());
      const links = here.flatMap(({ mention, range }): ILink[] => {
        const targets = found.get(mention.path) ?? [];
        if (targets.length === 0) return [];
        const hover = (event: MouseEvent) => mentions.hover(event, mention, targets, endOf(terminal, range));
        return [
          {
            text: mention.text,
            range,
            decorations: { pointerCursor: true, underline: true },
            activate: (event) => {
              if (isMarking(terminal)) return;
              if (targets.length === 1) mentions.open(targets[0]!, mention);
              else hover(event);
            },
            hover,
            leave: () => mentions.leave(),
          },
        ];
      });
      callback(links.length > 0 ? links : undefined);
    },
  };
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
