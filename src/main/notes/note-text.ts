import type { Note, NoteSummary } from '../../shared/notes.ts';

const UNTITLED = 'Untitled note';
const TITLE_LENGTH = 120;
const PREVIEW_LENGTH = 160;
/** What is read of a line: more than can be shown of it, whatever signs it holds. */
const LOOKED_AT = 2_000;

const MARKER = /^\s{0,3}(?:#{1,6}\s+|>\s*|[-*+]\s+(?:\[[ xX]\]\s+)?|\d+[.)]\s+)/;

/** A line as it reads, without the signs of markdown. */
function plain(line: string): string {
  return line
    .slice(0, LOOKED_AT)
    .replace(MARKER, '')
    .replace(/[*_`~]+/g, '')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .trim();
}

/** The first two lines that say something. */
export function noteHeadings(body: string): { title: string; preview: string } {
  const found: string[] = [];
  for (let start = 0; start <= body.length && found.length < 2;) {
    const end = body.indexOf('\n', start);
    const line = plain(body.slice(start, end < 0 ? undefined : end));
    if (line !== '') found.push(line);
    start = end < 0 ? Infinity : end + 1;
  }
  const [title = UNTITLED, preview = ''] = found;
  return { title: cut(title, TITLE_LENGTH), preview: cut(preview, PREVIEW_LENGTH) };
}

/** Never through a sign that takes two places. */
const cut = (text: string, length: number): string => text.slice(0, length).replace(/[\ud800-\udbff]$/, '');

export const summary = ({ id, title, preview, created, updated }: Note): NoteSummary => ({
  id,
  title,
  preview,
  created,
  updated,
});
