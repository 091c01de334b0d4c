/** Tells which addresses a proxy rule means: for the engine that applies it, and for the form that shows what it meets. */

export type UrlTest = (url: string) => boolean;

/**
 * What a request asks its server for, letter by letter as it was written. Read as an address and written again "'" becomes
 * "%27" and "/a/../b" becomes "/b": to a server that checks a signature that is another request.
 */
export function pathOf(address: string, url: URL): string {
  const [, written = ''] = /^[^:]+:\/\/[^/?#]*([^#]*)/.exec(address) ?? [];
  return /^\/[\x21-\x7e]*$/.test(written) ? written : url.pathname + url.search;
}

/** Rules were once held against addresses as a browser writes them anew: what was written for that still fits. */
const ODD = /[^\w\-~!$&()*+,;=:@%./?[\]]|\/(\.|%2e){1,2}([/?]|$)/i;
const rewritten = (url: string) => (URL.canParse(url) ? new URL(url).href : url);

const beforeQuery = (url: string) => url.split('?', 1)[0]!;
const withoutScheme = (url: string) => url.slice(url.indexOf('://') + 3);

/** Takes an address as it is listed, which is as the app has written it. */
export function urlMatcher(pattern: string, regex: boolean): UrlTest | { error: string } {
  const fits = patternTest(pattern, regex);
  return typeof fits === 'function' ? (url) => fits(url) || (ODD.test(url) && fits(rewritten(url))) : fits;
}

/**
 * A pattern means the whole address, in any case; "*" is any run of characters. Without a scheme in it the address's is
 * left out, and so is the query. An expression is looked for anywhere, as it is written.
 */
function patternTest(pattern: string, regex: boolean): UrlTest | { error: string } {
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
