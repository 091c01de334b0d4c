/**
 * The ways in which a page and the main process talk. Each declaration writes a channel's name once; the page's
 * object, the registry of the main process and both their types follow from it.
 */
export type Call = (...args: any[]) => any;

/** The page asks and waits for one answer. `pack` makes what travels from what the page gave. */
export interface Asks<C extends Call = Call> {
  readonly kind: 'request';
  readonly channel: string;
  pack?(...given: Parameters<C>): unknown[];
  readonly call?: C;
}

/** The page tells and forgets. */
export interface Tells<C extends Call = Call> {
  readonly kind: 'message';
  readonly channel: string;
  pack?(...given: Parameters<C>): unknown[];
  readonly call?: C;
}

/** The page listens to what the main process pushes. `unpack` makes the listener's arguments from the payload. */
export interface Hears<L extends Call = Call, P extends unknown[] = any[]> {
  readonly kind: 'event';
  readonly channel: string;
  unpack?(...payload: P): Parameters<L>;
  readonly listener?: L;
  readonly payload?: P;
}

/** The main process asks the page, numbered; the listener's answer, or `failed`, goes back with the number. */
export interface Answers<L extends Call = Call> {
  readonly kind: 'question';
  readonly channel: string;
  readonly reply: Tells;
  failed(message: string | null): Awaited<ReturnType<L>>;
  unpack?(...args: unknown[]): Parameters<L>;
  readonly listener?: L;
}

/** Goes over a direct line between the page and a host program, and has no channel. */
export interface Direct<C extends Call = Call> {
  readonly kind: 'direct';
  readonly call?: C;
}

export type Declaration = Asks | Tells | Hears | Answers | Direct;
export type Declarations = { readonly [member: string]: Declaration | Declarations };

export function request<C extends Call>(channel: string, pack?: (...given: Parameters<C>) => unknown[]): Asks<C> {
  return { kind: 'request', channel, pack };
}

export function message<C extends Call>(channel: string, pack?: (...given: Parameters<C>) => unknown[]): Tells<C> {
  return { kind: 'message', channel, pack };
}

export function event<L extends Call, P extends unknown[] = Parameters<L>>(
  channel: string,
  unpack?: (...payload: P) => Parameters<L>,
): Hears<L, P> {
  return { kind: 'event', channel, unpack };
}

export function question<L extends Call>(channel: string, how: Omit<Answers<L>, 'kind' | 'channel'>): Answers<L> {
  return { kind: 'question', channel, ...how };
}

export function direct<C extends Call>(): Direct<C> {
  return { kind: 'direct' };
}

type Unsubscribe = () => void;

/** What the page calls: one function for every declaration, in the same groups. */
export type PageSide<D> = {
  readonly [M in keyof D]: D[M] extends Asks<infer C>
    ? (...args: Parameters<C>) => Promise<Awaited<ReturnType<C>>>
    : D[M] extends Tells<infer C>
      ? (...args: Parameters<C>) => void
      : D[M] extends Hears<infer L>
        ? (listener: L) => Unsubscribe
        : D[M] extends Answers<infer L>
          ? (listener: L) => Unsubscribe
          : D[M] extends Direct<infer C>
            ? C
            : PageSide<D[M]>;
};

export function isDeclaration(entry: Declaration | Declarations): entry is Declaration {
  return typeof entry.kind === 'string';
}

/** Every declaration of a tree with the path of its member, "git.status". */
export function* declarationsOf(tree: Declarations, path = ''): Generator<[member: string, Declaration]> {
  for (const [name, entry] of Object.entries(tree)) {
    if (isDeclaration(entry)) yield [path + name, entry];
    else yield* declarationsOf(entry, `${path}${name}.`);
  }
}
