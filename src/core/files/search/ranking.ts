/**
 * How well a path answers what was typed, or 0 when it does not. Names count before folders, whole parts before
 * letters here and there, and short paths before long ones.
 *
 * `lower` is the path in lower case, `name` where its last part begins, `query` in lower case.
 */
export function rank(path: string, lower: string, name: number, query: string): number {
  const length = Math.min(path.length, 400) / 4;
  const inName = lower.indexOf(query, name);
  if (inName === name) {
    const rest = lower.length - name - query.length;
    return (rest === 0 ? 1000 : lower[name + query.length] === '.' ? 950 : 900) - Math.min(rest, 40) / 2 - length / 10;
  }
  if (inName > name) return (startsWord(path, inName) ? 800 : 700) - length;
  const letters = spread(path, lower, name, query);
  if (letters > 0) return 400 + letters * 200 - length;
  const inPath = lower.lastIndexOf(query);
  if (inPath >= 0) return (startsWord(path, inPath) ? 350 : 300) - length;
  const across = spread(path, lower, 0, query);
  return across > 0 ? 110 + across * 100 - length : 0;
}

function startsWord(path: string, at: number): boolean {
  if (at === 0) return true;
  const before = path.charCodeAt(at - 1);
  if (!isLetterOrDigit(before)) return true;
  const here = path.charCodeAt(at);
  return here >= 65 && here <= 90 && !(before >= 65 && before <= 90);
}

const isLetterOrDigit = (code: number): boolean =>
  (code >= 48 && code <= 57) || (code >= 65 && code <= 90) || (code >= 97 && code <= 122) || code > 127;

/** Finds the letters in order, though not side by side: near 1 when they stand together or begin words, 0 for none. */
function spread(path: string, lower: string, from: number, query: string): number {
  let end = from;
  for (let at = 0; at < query.length; at++) {
    end = lower.indexOf(query[at]!, end) + 1;
    if (end === 0) return 0;
  }
  // Read back from there, the letters lie as close together as they can.
  let good = 0;
  let next = -1;
  for (let at = query.length - 1, place = end - 1; at >= 0; at--, place--) {
    place = lower.lastIndexOf(query[at]!, place);
    if (place === next - 1 || startsWord(path, place)) good++;
    next = place;
  }
  return (good + 1) / (query.length + 1);
}
