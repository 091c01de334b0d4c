import type { MarkdownBlock } from './markdown.ts';

const FEWEST = 20;
const MOST = 60;

export const isHeading = (block: MarkdownBlock): boolean => /^<h\d/.test(block.html);

/**
 * A long page in parts, of which the browser leaves out those that are out of sight. They begin with headings, so that
 * a block more or less moves only the blocks up to the next one.
 */
export function inParts(blocks: readonly MarkdownBlock[]): MarkdownBlock[][] {
  const parts: MarkdownBlock[][] = [];
  for (const block of blocks) {
    const part = parts.at(-1);
    if (!part || part.length === MOST || (part.length >= FEWEST && isHeading(block))) parts.push([block]);
    else part.push(block);
  }
  return parts;
}

/** About as high as it will be, in lines, so that the thumb stays where it is. */
export const linesIn = (part: readonly MarkdownBlock[]): number =>
  part.reduce((sum, { lines }) => sum + lines, part.length / 2);
