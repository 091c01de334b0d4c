/** A branch's folders, and its own name behind them. */
export function splitBranch(name: string): { prefix: string; leaf: string } {
  const end = name.lastIndexOf('/') + 1;
  return { prefix: name.slice(0, end), leaf: name.slice(end) };
}
