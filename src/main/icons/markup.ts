/**
 * Reads single tags out of markup that strangers wrote. Not a parser: files are large and may be broken, so each text is
 * gone through once, and what never ends ends the search.
 */

interface Tag {
  name: string;
  /** What stands between the name and the end of the tag. */
  attributes: string;
  /** "</name>" */
  closes: boolean;
  /** "<name/>" */
  empty: boolean;
  /** Where the text goes on behind it. */
  end: number;
}

/** The tags of these names, in the order of the text; names are compared in lower case. */
export function* tags(text: string, names: readonly string[]): Generator<Tag> {
  let at = 0;
  while ((at = text.indexOf('<', at)) !== -1) {
    const [, slash, name] = /^<(\/?)([\w-]{1,40})(?=[\s/>])/.exec(text.slice(at, at + 44)) ?? [];
    if (name === undefined || !names.includes(name.toLowerCase())) {
      at++;
      continue;
    }
    const end = text.indexOf('>', at);
    if (end === -1) return;
    const inside = text.slice(at + 1 + slash!.length + name.length, end);
    const empty = inside.endsWith('/');
    yield {
      name: name.toLowerCase(),
      attributes: empty ? inside.slice(0, -1) : inside,
      closes: slash !== '',
      empty,
      end: end + 1,
    };
    at = end + 1;
  }
}

/** An attribute of a page: quoted, its name in any case. */
export function pageAttribute(attributes: string, name: string): string | null {
  const match = new RegExp(`(?:^|\\s)${name}\\s{0,20}=\\s{0,20}(?:"([^"]*)"|'([^']*)')`, 'i').exec(attributes);
  return match ? (match[1] ?? match[2]!) : null;
}

/** An attribute of Android's own names. */
export function androidAttribute(attributes: string, name: string): string | null {
  return new RegExp(`android:${name}\\s*=\\s*"([^"]*)"`).exec(attributes)?.[1] ?? null;
}

/** The name in "@mipmap/name" or "@drawable/name". */
export function resourceName(reference: string | null): string | null {
  return /^@(?:mipmap|drawable)\/([\w.]+)$/.exec(reference ?? '')?.[1] ?? null;
}
