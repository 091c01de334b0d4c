/** How counts and sizes read, in the window and to agents. */

/** "1 file", "3 files"; `more` where an "s" alone does not do: "2 branches". */
export const counted = (count: number, one: string, more = `${one}s`): string => `${count} ${count === 1 ? one : more}`;

/** A count of bytes as people read it: "640 B", "1.5 KB", "12 MB". */
export function readableSize(bytes: number): string {
  if (bytes < 1024) return `${Math.round(bytes)} B`;
  let size = bytes / 1024;
  let unit = 'KB';
  for (const larger of ['MB', 'GB']) {
    if (size < 1024) break;
    size /= 1024;
    unit = larger;
  }
  return `${size < 10 ? (Math.round(size * 10) / 10).toFixed(1) : Math.round(size)} ${unit}`;
}
