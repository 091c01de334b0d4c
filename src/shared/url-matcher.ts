/** Tells which addresses a proxy rule means: for the engine that applies it, and for the form that shows what it meets. */

export type UrlTest = (url: string) => boolean;

const beforeQuery = (url: string) => url.split('?', 1)[0]!;
const withoutScheme = (url: string) => url.slice(url.indexOf('://') + 3);

/**
 * A pattern means the whole address, in any case; "*" is any run of characters. Without a scheme in it the address's is
 * left out, and so is the query. An expression is looked for anywhere, as it is written.
 */
export function urlMatcher(pattern: string, regex: boolean): UrlTest | { error: string } {
  const text = pattern.trim();
  if (text === '') return { error: 'The URL is empty' };
  if (regex) {
    try {
      const expression = new RegExp(text);
      return (url) => expression.test(url);
    } catch (error) {
      return { error: (error as Error).message || 'Not a regular expression' };
    }
  }
  const matches = wildcardMatcher(text);
  const hasScheme = text.includes('://');
  const hasQuery = text.includes('?');
  return (url) => {
    const asked = hasQuery ? url : beforeQuery(url);
    return matches(hasScheme || !asked.includes('://') ? asked : withoutScheme(asked));
  };
}

/**
 * "*" is any run of characters. No expression does this: one with ten stars may try for minutes whether a long text fits,
 * while looking for the pieces one after the other never goes back.
 */
export function wildcardMatcher(pattern: string): (text: string) => boolean {
  const [first, ...others] = pattern.toLowerCase().split('*') as [string, ...string[]];
  const last = others.pop();
  return (text) => {
    const asked = text.toLowerCase();
    if (last === undefined) return asked === first;
    if (!asked.startsWith(first) || !asked.endsWith(last)) return false;
    let at = first.length;
    for (const piece of others) {
      const found = asked.indexOf(piece, at);
      if (found === -1) return false;
      at = found + piece.length;
    }
    return at <= asked.length - last.length;
  };
}
