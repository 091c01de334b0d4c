/** Whether a drawing is too much work for a page, which would draw it anew wherever it shows it. */

const MOST_ELEMENTS = 3_000;
/** What a style sheet gives to any number of elements: nobody sees from the text how often it is drawn. */
const DRAWN_BY_STYLE = /<(?:mask|pattern|filter|marker|clipPath)\b/i;
const TAG = /<(\/?)([a-z][\w:-]*)((?:"[^"]*"|'[^']*'|[^"'<>])*)>/gi;

interface Drawn {
  /** Itself, and what lies in it. */
  parts: (Drawn | string)[];
  count?: number;
}

/** Counts what a drawing uses as often as it is drawn: a few lines can say a million elements. */
export function isHeavyDrawing(svg: string): boolean {
  const style = svg.search(/<style\b/i);
  if (/<image\b/i.test(svg) || (style >= 0 && svg.includes('url(', style) && DRAWN_BY_STYLE.test(svg))) return true;
  const named = new Map<string, Drawn>();
  const whole: Drawn = { parts: [] };
  const open = [whole];
  let elements = 0;
  for (const [, closes, , attributes] of svg.matchAll(TAG)) {
    if (closes) {
      if (open.length > 1) open.pop();
      continue;
    }
    if (++elements > MOST_ELEMENTS) return true;
    const id = /\sid\s*=\s*["']([^"']*)/.exec(attributes!)?.[1];
    const used = [...attributes!.matchAll(/#([^"')\s]+)/g)].map(([, name]) => name!);
    const drawn: Drawn = { parts: used };
    if (id !== undefined) named.set(id, drawn);
    open.at(-1)!.parts.push(drawn);
    if (!attributes!.endsWith('/')) open.push(drawn);
  }
  return count(whole, named) > MOST_ELEMENTS;
}

function count(drawn: Drawn, named: ReadonlyMap<string, Drawn>): number {
  if (drawn.count !== undefined) return drawn.count;
  // Whatever leads back to itself is never done.
  drawn.count = Infinity;
  let sum = 1;
  for (const part of drawn.parts) {
    const used = typeof part === 'string' ? named.get(part) : part;
    if (used) sum += count(used, named);
  }
  return (drawn.count = sum);
}
