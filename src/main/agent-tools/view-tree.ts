/** The views on an Android screen, as little text as tells an agent what is there. */
import { isRecord } from '../../shared/is-record.ts';

const MAX_LINES = 400;
const MAX_TEXT = 200;
const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };
const FLAGS = ['clickable', 'long-clickable', 'scrollable', 'selected', 'focused', 'password'];

type Node = { attributes: Record<string, string>; children: Node[] };
type View = { id?: string; text?: string; desc?: string; hint?: string; flags: string[] };

/** What uiautomator wrote, with its nesting; null when the text is no dump. */
export function uiautomatorTree(xml: string): string | null {
  const roots = parseDump(xml);
  return roots && capped(roots.flatMap(render).flat());
}

/** The flat list of the Android command-line tool; null when the text is no list. */
export function layoutTree(json: string): string | null {
  let list: unknown;
  try {
    list = JSON.parse(json);
  } catch {
    return null;
  }
  if (!Array.isArray(list)) return null;
  const lines = list.filter(isRecord).flatMap((element) => {
    const text = (key: string) => {
      const value = element[key];
      return typeof value === 'string' && value !== '' ? value : undefined;
    };
    const texts = (key: string) => {
      const value = element[key];
      return Array.isArray(value) ? value.filter((one) => typeof one === 'string') : [];
    };
    const flags = [
      ...texts('interactions'),
      ...texts('state'),
      ...(element['off-screen'] === true ? ['off-screen'] : []),
    ];
    const own = describe({ id: text('resource-id'), text: text('text'), desc: text('content-desc'), flags });
    const center = text('center');
    const place = text('bounds') ?? (center && `center ${center}`);
    return [own, place].filter(Boolean).join(' ') || [];
  });
  return capped(lines);
}

/** The app that a dump shows. */
export function dumpPackage(xml: string): string | null {
  const value = /<node\b[^>]*?\spackage="([^"]*)"/.exec(xml)?.[1];
  return value === undefined ? null : decode(value);
}

function parseDump(xml: string): Node[] | null {
  if (!xml.includes('<hierarchy')) return null;
  const roots: Node[] = [];
  const open: Node[] = [];
  for (const [tag, closing, inside] of xml.matchAll(/<(\/?)node\b([^>]*)>/g)) {
    if (closing) {
      open.pop();
      continue;
    }
    const attributes = [...inside!.matchAll(/([\w:-]+)="([^"]*)"/g)].map(([, name, value]) => [name!, decode(value!)]);
    const node: Node = { attributes: Object.fromEntries(attributes), children: [] };
    (open.at(-1)?.children ?? roots).push(node);
    if (!tag.endsWith('/>')) open.push(node);
  }
  return roots;
}

/** Once over: what comes out of it is text, also where it looks like another reference. */
function decode(text: string): string {
  return text.replace(/&(?:#x([\da-f]+)|#(\d+)|([a-z]+));/gi, (whole, hex, decimal, name) => {
    if (name) return ENTITIES[name.toLowerCase()] ?? whole;
    const point = hex ? parseInt(hex, 16) : parseInt(decimal, 10);
    return point <= 0x10ffff ? String.fromCodePoint(point) : whole;
  });
}

/** Each block is a view with what is in it. A view with nothing to say costs neither a line nor an indentation. */
function render({ attributes, children }: Node): string[][] {
  const blocks = children.flatMap(render);
  const own = describe({
    id: shortId(attributes['resource-id'], attributes['package']),
    text: attributes['text'],
    desc: attributes['content-desc'],
    hint: attributes['hint'],
    flags: flagsOf(attributes),
  });
  if (own === '' && blocks.length <= 1) return blocks;
  const kind = attributes['class']?.split('.').at(-1) || 'View';
  const head = [kind, own, attributes['bounds']].filter(Boolean).join(' ');
  return [[head, ...blocks.flat().map((line) => `  ${line}`)]];
}

function flagsOf(attributes: Record<string, string>): string[] {
  const isOn = (name: string) => attributes[name] === 'true';
  const checked = isOn('checked') ? ['checked'] : isOn('checkable') ? ['unchecked'] : [];
  return [...FLAGS.filter(isOn), ...checked, ...(attributes['enabled'] === 'false' ? ['disabled'] : [])];
}

function shortId(id: string | undefined, app: string | undefined): string | undefined {
  const own = `${app}:id/`;
  return id?.startsWith(own) ? id.slice(own.length) : id;
}

function describe({ id, text, desc, hint, flags }: View): string {
  const told = flags.filter((flag) => flag !== 'focusable');
  return [
    id && `#${id}`,
    text && quoted(text),
    desc && `desc=${quoted(desc)}`,
    hint && `hint=${quoted(hint)}`,
    told.length > 0 && `[${told.join(', ')}]`,
  ]
    .filter(Boolean)
    .join(' ');
}

const quoted = (text: string) => JSON.stringify(text.length > MAX_TEXT ? `${text.slice(0, MAX_TEXT)}...` : text);

function capped(lines: string[]): string {
  const cut = lines.length - MAX_LINES;
  return [...lines.slice(0, MAX_LINES), ...(cut > 0 ? [`(${cut} more lines cut)`] : [])].join('\n');
}
