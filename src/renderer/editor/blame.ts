/** The blame column: when and by whom each line was last changed, all entries of one width. */
import type { BlameLine } from '../../shared/git.ts';

const DATE_WIDTH = 10;
const AUTHOR_WIDTH = 14;
const AGE_STEPS = 5;
const UNCOMMITTED = 'Uncommitted';

export const NOT_COMMITTED = '**Not committed yet.** This line is only in the working tree.';

export type BlameEntry = { line: number; text: string; shade: string; hover: string; commit?: string };

/** Signs for which an editor counts two columns. */
const WIDE = /[\u2e80-\ud7af\uf900-\ufaff\uff01-\uff5e]/g;
export const columnsOf = (text: string) => text.length + (text.match(WIDE)?.length ?? 0);
export const padded = (text: string, width: number) => text + ' '.repeat(Math.max(0, width - columnsOf(text)));

const isDated = ({ uncommitted, time }: BlameLine) => !uncommitted && time > 0;

/** With `blankUncommitted` a line that nobody committed yet is left blank instead of saying so. */
export function blameEntries(lines: readonly BlameLine[], blankUncommitted = false): BlameEntry[] {
  const dated = lines.filter(isDated);
  const [oldest, newest] = dated.reduce(
    ([least, most], { time }) => [Math.min(least, time), Math.max(most, time)],
    dated.length > 0 ? [Infinity, 0] : [0, 0],
  ) as [number, number];
  const names = dated.map((line) => shortName(line.author));
  if (!blankUncommitted && lines.some((line) => line.uncommitted)) names.push(UNCOMMITTED);
  const width = names.reduce((most, name) => Math.max(most, columnsOf(name)), 1);

  return lines.map((line) => {
    const name = line.uncommitted ? (blankUncommitted ? '' : UNCOMMITTED) : shortName(line.author, width);
    return {
      line: line.line,
      text: `${line.uncommitted ? ' '.repeat(DATE_WIDTH) : dateOf(line.time)} ${padded(name, width)}`,
      shade: line.uncommitted ? 'uncommitted' : `age-${ageBucket(line.time, oldest, newest)}`,
      hover: hoverText(line),
      ...(!line.uncommitted && { commit: line.shortHash }),
    };
  });
}

function dateOf(seconds: number): string {
  if (seconds <= 0) return ' '.repeat(DATE_WIDTH);
  const date = new Date(seconds * 1000);
  const two = (part: number) => String(part).padStart(2, '0');
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

/** The whole name where there is room for it, else the first one. */
export function shortName(name: string, width = AUTHOR_WIDTH): string {
  const whole = name.trim();
  if (columnsOf(whole) <= width) return whole;
  const [first = ''] = whole.split(/\s+/);
  if (columnsOf(first) <= width) return first;
  const signs = [...first];
  while (columnsOf(signs.join('')) >= width) signs.pop();
  return `${signs.join('')}…`;
}

/** 0 for the newest commit of the file to 4 for its oldest, by time and not by rank. */
export function ageBucket(time: number, oldest: number, newest: number): number {
  if (newest <= oldest) return 0;
  const step = Math.floor((AGE_STEPS * (newest - time)) / (newest - oldest));
  return Math.min(Math.max(step, 0), AGE_STEPS - 1);
}

/** What people write into a commit is text, and must not come out as links or pictures. */
const asText = (text: string) => text.replace(/[!-/:-@[-`{-~]/g, '\\$&');

function hoverText({ uncommitted, summary, author, time, shortHash }: BlameLine): string {
  if (uncommitted) return NOT_COMMITTED;
  const title = summary.trim();
  const facts = `${asText(author)} · ${dateOf(time).trim()} · \`${shortHash}\``;
  return title ? `**${asText(title)}**\n\n${facts}` : facts;
}
