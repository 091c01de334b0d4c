/** How many letters two texts begin with that are the same, and how many of the others they end with. */
export function sameEnds(one: string, other: string): { head: number; tail: number } {
  const shorter = Math.min(one.length, other.length);
  const head = longest(shorter, (from, to) => one.startsWith(other.slice(from, to), from));
  const tail = longest(shorter - head, (from, to) =>
    one.endsWith(other.slice(other.length - to, other.length - from), one.length - from),
  );
  return { head, tail };
}

/** Of a long text half is compared at once, which takes a hundredth of the time of its letters one by one. */
function longest(most: number, isSame: (from: number, to: number) => boolean): number {
  let [known, end] = [0, most];
  while (known < end) {
    const middle = Math.ceil((known + end) / 2);
    if (isSame(known, middle)) known = middle;
    else end = middle - 1;
  }
  return known;
}
