/**
 * What a rule's script finds around it, written in its own language: the sandbox knows nothing but that. What needs
 * more is answered from outside by `host`, in texts.
 */
export const GLOBALS = `(host) => {
  const define = (things) => {
    for (const [name, value] of Object.entries(things))
      Object.defineProperty(globalThis, name, { value, writable: true, configurable: true });
  };

  let listen;
  class URLSearchParams {
    #pairs;
    #changed = () => {};
    static {
      listen = (params, changed) => (params.#changed = changed);
    }
    constructor(from = '') {
      if (typeof from !== 'object' || from === null) this.#pairs = JSON.parse(host.pairsOf(String(from)));
      else {
        const pairs = from[Symbol.iterator] ? [...from] : Object.entries(from);
        this.#pairs = pairs.map(([name, value]) => [String(name), String(value)]);
      }
    }
    get size() { return this.#pairs.length; }
    #set(pairs) { this.#pairs = pairs; this.#changed(); }
    append(name, value) { this.#set([...this.#pairs, [String(name), String(value)]]); }
    delete(name, value) {
      this.#set(this.#pairs.filter(([one, held]) => one !== String(name) || (value !== undefined && held !== String(value))));
    }
    get(name) { return this.getAll(name)[0] ?? null; }
    getAll(name) { return this.#pairs.filter(([one]) => one === String(name)).map(([, value]) => value); }
    has(name, value) { return this.getAll(name).some((held) => value === undefined || held === String(value)); }
    set(name, value) {
      const at = this.#pairs.findIndex(([one]) => one === String(name));
      if (at < 0) return this.append(name, value);
      const pairs = this.#pairs.map((pair, index) => (index === at ? [pair[0], String(value)] : pair));
      this.#set(pairs.filter(([one], index) => index === at || one !== String(name)));
    }
    sort() { this.#set([...this.#pairs].sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0))); }
    forEach(each, self) { for (const [name, value] of this) each.call(self, value, name, this); }
    keys() { return this.#pairs.map(([name]) => name).values(); }
    values() { return this.#pairs.map(([, value]) => value).values(); }
    entries() { return this.#pairs.map((pair) => [...pair]).values(); }
    [Symbol.iterator]() { return this.entries(); }
    toString() { return host.queryOf(JSON.stringify(this.#pairs)); }
  }

  class URL {
    #parts;
    #params = null;
    constructor(url, base) {
      this.#parts = JSON.parse(host.url(String(url), base === undefined ? '' : String(base), '', ''));
    }
    static canParse(url, base) {
      try { return new URL(url, base) !== null; } catch { return false; }
    }
    static {
      const parts = ['href', 'protocol', 'username', 'password', 'host', 'hostname', 'port', 'pathname', 'search', 'hash'];
      for (const part of parts)
        Object.defineProperty(URL.prototype, part, {
          enumerable: true,
          configurable: true,
          get() { return this.#parts[part]; },
          set(value) {
            this.#parts = JSON.parse(host.url(this.#parts.href, '', part, String(value)));
            this.#params = null;
          },
        });
    }
    get origin() { return this.#parts.origin; }
    get searchParams() {
      if (this.#params) return this.#params;
      const params = new URLSearchParams(this.search);
      listen(params, () => { this.search = String(params); this.#params = params; });
      return (this.#params = params);
    }
    toString() { return this.href; }
    toJSON() { return this.href; }
  }

  class TextEncoder {
    get encoding() { return 'utf-8'; }
    encode(text = '') { return new Uint8Array(host.bytesOf(String(text))); }
  }
  class TextDecoder {
    #label;
    #fatal;
    constructor(label = 'utf-8', { fatal = false } = {}) { this.#label = String(label); this.#fatal = fatal; }
    get encoding() { return this.#label; }
    decode(bytes = new Uint8Array()) {
      const view = ArrayBuffer.isView(bytes) ? bytes : new Uint8Array(bytes);
      const own = view.buffer.slice(view.byteOffset, view.byteOffset + view.byteLength);
      return host.textOf(own, this.#label, this.#fatal);
    }
  }

  const say = (level) => (...values) => host.log(level, ...values);
  const console = { log: say('info'), info: say('info'), debug: say('info'), warn: say('warn'), error: say('error') };
  define({ console, URL, URLSearchParams, TextEncoder, TextDecoder, atob: (text) => host.atob(String(text)), btoa: (text) => host.btoa(String(text)) });
}`;

/** A name that stands for no function counts as missing. */
export const HOOKS = `({
  onRequest: typeof onRequest === 'function' ? onRequest : undefined,
  onResponse: typeof onResponse === 'function' ? onResponse : undefined,
})`;

/** Answers in JSON what the hook made of its subject; a hook may change that in place and return nothing. */
export const CALL = `async (hook, input, sharedState) => {
  const { flow, request, response } = JSON.parse(input);
  const subjects = response ? [request, response] : [request];
  const made = (await hook({ flow, sharedState }, flow.url, ...subjects)) ?? subjects.at(-1);
  const isBytes = made.body instanceof ArrayBuffer || ArrayBuffer.isView(made.body);
  return JSON.stringify(isBytes ? { ...made, body: new TextDecoder().decode(made.body) } : made);
}`;
