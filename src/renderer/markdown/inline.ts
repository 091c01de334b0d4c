/** The marks inside one line of markdown. Every search passes over the line once, however it is written. */

/** Links in the text of links, and so on: what lies deeper is text. */
const DEEPEST = 8;

/** Around the number of a finished piece, in text whose marks are still to be read. */
const SLOT = '\0';

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

const PUNCTUATION = /[!-/:-@[-`{-~]/;
const WORD = /\w/;
const MARKS = /[\\`[<*_~]|https?:\/\//;
const AUTOLINK = /<((?:https?:\/\/|mailto:)[^\s<>]+)>/iy;
/** No quote or bracket: in HTML, of which many a README has some, they end it. */
const BARE_URL = /https?:\/\/[^\s<>"]+/y;
/** They end the sentence, not the address. */
const AFTER_URL = '.,;:!?\'")]';

export const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (sign) => ESCAPES[sign]!);

/** Whether it leads out of the program, to where the system takes it. */
function safeUrl(url: string): string | null {
  const trimmed = url.trim();
  return /^(?:https?:\/\/|mailto:)/i.test(trimmed) ? trimmed : null;
}

/** Without `href`, so that the window itself never goes there. */
function link(url: string, html: string): string {
  const safe = safeUrl(url);
  if (safe === null) return html;
  const address = escapeHtml(safe);
  return `<a data-href="${address}" title="${address}">${html}</a>`;
}

export function renderInline(text: string): string {
  return readInline(text, 0, false);
}

/** `linked`: it stands in a link already, and a page has no links within links. */
function readInline(text: string, depth: number, linked: boolean): string {
  if (!MARKS.test(text)) return escapeHtml(text);
  const pieces: string[] = [];
  let plain = '';
  let from = 0;
  let at = 0;
  const put = (html: string, end: number) => {
    plain += text.slice(from, at) + SLOT + (pieces.push(html) - 1) + SLOT;
    from = at = end;
  };
  const lead = (url: string, end: number) => put(linked ? escapeHtml(url) : link(url, escapeHtml(url)), end);
  let ticks: Backticks | undefined;
  const pairs = depth < DEEPEST && text.includes('](') ? new Pairs(text) : null;

  while (at < text.length) {
    const sign = text[at]!;
    if (sign === '\\' && PUNCTUATION.test(text[at + 1] ?? '')) {
      put(escapeHtml(text[at + 1]!), at + 2);
    } else if (sign === '`') {
      ticks ??= new Backticks(text);
      const { length, close } = ticks.spanAt(at);
      if (close < 0) at += length;
      else put(`<code>${escapeHtml(codeOf(text.slice(at + length, close)))}</code>`, close + length);
    } else if (sign === '[' || (sign === '!' && text[at + 1] === '[')) {
      const open = sign === '[' ? at : at + 1;
      const found = pairs && parseLink(text, open, pairs);
      if (!found) at = open + 1;
      else {
        const leads = !linked && safeUrl(found.url) !== null;
        const html = readInline(found.text, depth + 1, linked || leads);
        put(leads ? link(found.url, html) : html, found.end);
      }
    } else if (sign === '<') {
      const url = matchAt(AUTOLINK, text, at)?.[1];
      if (url === undefined) at += 1;
      else lead(url, at + url.length + 2);
    } else if (sign === 'h' && !(at > 0 && WORD.test(text[at - 1]!))) {
      const url = matchAt(BARE_URL, text, at)?.[0];
      if (url === undefined) at += 1;
      else {
        let length = url.length;
        while (AFTER_URL.includes(url[length - 1]!)) length -= 1;
        lead(url.slice(0, length), at + length);
      }
    } else at += 1;
  }
  const marked = emphasis(escapeHtml(plain + text.slice(from)));
  return pieces.length === 0 ? marked : marked.replace(/\0(\d+)\0/g, (_, index) => pieces[Number(index)] ?? '');
}

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(text);
}

/** One blank at each end only keeps a backtick of the code apart from those around it. */
const codeOf = (text: string): string =>
  text.length > 1 && text.startsWith(' ') && text.endsWith(' ') ? text.slice(1, -1) : text;

/** The runs of backticks in a line, asked from left to right. */
class Backticks {
  #starts: number[] = [];
  #ends: number[] = [];
  /** The longest run from each one on: whether a search is worth it. */
  #longest: number[] = [];
  #run = 0;

  constructor(text: string) {
    for (let start = text.indexOf('`'); start >= 0; start = text.indexOf('`', this.#ends.at(-1))) {
      let end = start + 1;
      while (text[end] === '`') end += 1;
      this.#starts.push(start);
      this.#ends.push(end);
    }
    let longest = 0;
    for (let run = this.#starts.length - 1; run >= 0; run--) {
      longest = Math.max(longest, this.#ends[run]! - this.#starts[run]!);
      this.#longest[run] = longest;
    }
  }

  /** How many backticks stand there, and where as many follow again, also within a longer run. */
  spanAt(at: number): { length: number; close: number } {
    while (this.#ends[this.#run]! <= at) this.#run += 1;
    const length = this.#ends[this.#run]! - at;
    let other = this.#run + 1;
    if (!(this.#longest[other]! >= length)) return { length, close: -1 };
    while (this.#ends[other]! - this.#starts[other]! < length) other += 1;
    return { length, close: this.#starts[other]! };
  }
}

/** Where each bracket and each parenthesis of a line is closed. */
class Pairs {
  #closing = new Map<number, number>();

  constructor(text: string) {
    const brackets: number[] = [];
    const parentheses: number[] = [];
    const sign = /[\\[\]()]/g;
    let escaped = -1;
    for (let found = sign.exec(text); found; found = sign.exec(text)) {
      const at = found.index;
      if (found[0] === '(') parentheses.push(at);
      else if (found[0] === ')') this.#close(parentheses, at);
      else if (at === escaped) continue;
      else if (found[0] === '\\') escaped = at + 1;
      else if (found[0] === '[') brackets.push(at);
      else this.#close(brackets, at);
    }
  }

  #close(open: number[], at: number): void {
    const start = open.pop();
    if (start !== undefined) this.#closing.set(start, at);
  }

  closeOf(open: number): number | undefined {
    return this.#closing.get(open);
  }
}

/** "[text](target)", from its first bracket. */
function parseLink(
  text: string,
  open: number,
  pairs = new Pairs(text),
): { text: string; url: string; end: number } | null {
  const close = pairs.closeOf(open);
  if (close === undefined || text[close + 1] !== '(') return null;
  const end = pairs.closeOf(close + 1);
  if (end === undefined) return null;
  // A title may follow the address.
  const [target = ''] = text
    .slice(close + 2, end)
    .trim()
    .split(/\s/, 1);
  return { text: text.slice(open + 1, close), url: target.replace(/^</, '').replace(/>$/, ''), end: end + 1 };
}

/** Strong, emphasised and struck words, in text that is escaped already. */
function emphasis(text: string): string {
  let html = mark(text, '**', 'strong');
  html = mark(html, '__', 'strong', true);
  html = mark(html, '~~', 'del');
  html = mark(html, '*', 'em');
  return mark(html, '_', 'em', true);
}

/** `whole`: only around whole words, so that snake_case keeps its signs. */
function mark(text: string, sign: string, tag: string, whole = false): string {
  const isWord = (at: number) => whole && at >= 0 && WORD.test(text[at] ?? '');
  const isBlank = (at: number) => !/\S/.test(text[at] ?? '');
  const closes = (at: number) => !isBlank(at - 1) && !isWord(at + sign.length);
  let html = '';
  let from = 0;
  let close = 0;
  for (let open = text.indexOf(sign); open >= 0; open = text.indexOf(sign, Math.max(from, open + 1))) {
    const start = open + sign.length;
    if (isBlank(start) || isWord(open - 1)) continue;
    // What closed nothing further left closes nothing here either: the search never goes back.
    if (close <= start) close = text.indexOf(sign, start + 1);
    while (close >= 0 && !closes(close)) close = text.indexOf(sign, close + 1);
    if (close < 0) break;
    html += `${text.slice(from, open)}<${tag}>${text.slice(start, close)}</${tag}>`;
    from = close + sign.length;
  }
  return html + text.slice(from);
}
