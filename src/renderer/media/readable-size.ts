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
