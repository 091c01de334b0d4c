import type { Asker, Channels } from '../../desktop/channels.ts';
import type { Asks, Call, Declaration, Declarations, Hears, Tells } from '../../shared/channels/kinds.ts';
import { isDeclaration } from '../../shared/channels/kinds.ts';

type Answer<C extends Call> = ReturnType<C> | Promise<Awaited<ReturnType<C>>>;
type Handled<D> = { [M in keyof D]: D[M] extends Asks | Tells ? M : D[M] extends Declaration ? never : M }[keyof D];

/**
 * One handler for each request and message of the declarations, in the same groups. Nothing that a page sends is
 * to be trusted: a handler that decides by an argument takes it as `unknown` and checks it (see arguments.ts), one
 * that passes it on leaves the check to the service. Written as a method, a handler has as `this` who asks, and about which folder.
 */
export type Handlers<D> = {
  readonly [M in Handled<D>]: D[M] extends Asks<infer C>
    ? (this: Asker, ...args: Parameters<C>) => Answer<C>
    : D[M] extends Tells<infer C>
      ? (this: Asker, ...args: Parameters<C>) => void | Promise<void>
      : Handlers<D[M]>;
};

type Handler = (this: Asker, ...args: unknown[]) => unknown;
type AnyHandlers = { readonly [member: string]: Handler | AnyHandlers };

export function registerHandlers<D extends Declarations>(channels: Channels, declarations: D, handlers: Handlers<D>) {
  register(channels, declarations, handlers as unknown as AnyHandlers);
}

function register(channels: Channels, declarations: Declarations, handlers: AnyHandlers): void {
  for (const [member, entry] of Object.entries(declarations)) {
    const handler = handlers[member];
    if (!isDeclaration(entry)) register(channels, entry, handler as AnyHandlers);
    else if (entry.kind === 'request')
      channels.handle(entry.channel, (asker, ...args) => (handler as Handler).apply(asker, args));
    else if (entry.kind === 'message')
      channels.listen(entry.channel, (asker, ...args) => void (handler as Handler).apply(asker, args));
  }
}

/** Pushes an event to the main window's page, and nothing when there is none. */
export type Push = <P extends unknown[]>(event: Hears<Call, P>, ...payload: P) => void;
