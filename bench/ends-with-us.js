/** What a benchmark starts ends with it, however that ends. */
const running = new Set();
process.on('exit', () => running.forEach((child) => child.kill()));

export function endsWithUs(child) {
  running.add(child);
  child.once('exit', () => running.delete(child));
}
