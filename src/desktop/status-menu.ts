import { Variant } from '@jellybrick/dbus-next';
import { BusObject, readable } from './bus-object.ts';
import type { StatusMenuItem } from './status-item.ts';

type Properties = Record<string, Variant>;
type Node = [id: number, properties: Properties, children: Variant<Node>[]];

const NODE = '(ia{sv}av)';

/** For how long (ms) somebody may still look at a menu of which the desktop has told nothing more. */
const LOOKED_AT = 10_000;

/** The menu of a status icon, as a desktop asks for it over the message bus. */
export class StatusMenu extends BusObject {
  Version = 3;
  Status = 'normal';
  TextDirection = 'ltr';
  IconThemePath: string[] = [];

  #revision = 0;
  /** An item's number is never given to another: a click may come late. */
  #lastId = 0;
  #root: Node = [0, {}, []];
  #clicks = new Map<number, () => void>();
  #opening: Promise<void> | null = null;
  /** The submenus that somebody reads: they would close with a new layout. */
  #opened = new Set<number>();
  #heard = -Infinity;
  #telling: NodeJS.Timeout | undefined;

  constructor(private read: () => Promise<StatusMenuItem[]>) {
    super('com.canonical.dbusmenu');
  }

  /** The desktop is about to show a menu: it waits for this answer, and then asks for the layout. */
  async AboutToShow(id: number): Promise<boolean> {
    if (id !== 0) return false;
    this.#heard = performance.now();
    this.#opened.clear();
    await this.#open();
    return true;
  }

  /**
   * What the menu says has changed. Some desktops open it as they know it, in the size that it had, and only then look
   * for the new one: most of that would be out of sight.
   */
  changed(): void {
    clearTimeout(this.#telling);
    const rest = this.#opened.size > 0 ? LOOKED_AT : this.#heard + LOOKED_AT - performance.now();
    const tell = () => (this.#opened.size > 0 ? this.changed() : void this.#open().catch(() => {}));
    this.#telling = setTimeout(tell, Math.max(0, rest));
  }

  close(): void {
    clearTimeout(this.#telling);
  }

  #open(): Promise<void> {
    return (this.#opening ??= this.#lay().finally(() => (this.#opening = null)));
  }

  async #lay(): Promise<void> {
    const items = await this.read();
    this.#clicks.clear();
    this.#root = [0, { 'children-display': new Variant('s', 'submenu') }, items.map((item) => this.#nodeOf(item))];
    this.LayoutUpdated(++this.#revision);
  }

  async AboutToShowGroup(ids: number[]): Promise<[number[], number[]]> {
    if (!ids.includes(0)) return [[], []];
    await this.AboutToShow(0);
    return [[0], []];
  }

  /** Some desktops ask for this before anybody opens the menu, and show none that is empty. */
  async GetLayout(parent: number, depth: number): Promise<[number, Node]> {
    if (!this.#revision) await this.#open();
    return [this.#revision, cut(find(this.#root, parent) ?? [parent, {}, []], depth)];
  }

  GetGroupProperties(ids: number[]): [number, Properties][] {
    return ids.flatMap((id): [number, Properties][] => {
      const node = find(this.#root, id);
      return node ? [[id, node[1]]] : [];
    });
  }

  GetProperty(id: number, name: string): Variant {
    return find(this.#root, id)?.[1][name] ?? new Variant('s', '');
  }

  Event(id: number, event: string): void {
    this.#heard = performance.now();
    if (event === 'opened') this.#opened.add(id);
    if (event === 'closed') this.#opened.delete(id);
    if (event === 'clicked') this.#clicks.get(id)?.();
  }

  EventGroup(events: [id: number, event: string][]): number[] {
    for (const [id, event] of events) this.Event(id, event);
    return [];
  }

  LayoutUpdated(revision: number): [number, number] {
    return [revision, 0];
  }

  #nodeOf(item: StatusMenuItem): Variant<Node> {
    const id = ++this.#lastId;
    if ('separator' in item) return new Variant<Node>(NODE, [id, { type: new Variant('s', 'separator') }, []]);
    const { label, click, icon, submenu } = item;
    const properties: Properties = {
      // One underscore would name a key.
      label: new Variant('s', label.replaceAll('_', '__')),
      enabled: new Variant('b', Boolean(click ?? submenu)),
    };
    if (icon) properties['icon-data'] = new Variant('ay', icon);
    if (submenu) properties['children-display'] = new Variant('s', 'submenu');
    if (click) this.#clicks.set(id, click);
    return new Variant<Node>(NODE, [id, properties, (submenu ?? []).map((child) => this.#nodeOf(child))]);
  }
}

function find(node: Node, id: number): Node | null {
  if (node[0] === id) return node;
  for (const { value } of node[2]) {
    const found = find(value, id);
    if (found) return found;
  }
  return null;
}

/** A node with only so many levels below it; with all of them for a negative number. */
const cut = ([id, properties, children]: Node, depth: number): Node => [
  id,
  properties,
  depth === 0 ? [] : children.map(({ value }) => new Variant(NODE, cut(value, depth - 1))),
];

StatusMenu.configureMembers({
  properties: {
    Version: readable('u'),
    Status: readable('s'),
    TextDirection: readable('s'),
    IconThemePath: readable('as'),
  },
  methods: {
    AboutToShow: { inSignature: 'i', outSignature: 'b' },
    AboutToShowGroup: { inSignature: 'ai', outSignature: 'aiai' },
    GetLayout: { inSignature: 'iias', outSignature: `u${NODE}` },
    GetGroupProperties: { inSignature: 'aias', outSignature: 'a(ia{sv})' },
    GetProperty: { inSignature: 'is', outSignature: 'v' },
    Event: { inSignature: 'isvu' },
    EventGroup: { inSignature: 'a(isvu)', outSignature: 'ai' },
  },
  signals: { LayoutUpdated: { signature: 'ui' } },
});
