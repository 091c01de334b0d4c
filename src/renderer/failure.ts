import { messageOf, type Outcome } from '../shared/outcome.ts';

const PREFIX = /^Error invoking remote method '[^']*': (?:\w*Error: )?/;

/** What went wrong, as the main process said it: requests that fail carry a prefix that means nothing to people. */
export function failureText(error: unknown): string {
  return messageOf(error).replace(PREFIX, '');
}

/** Whether the main process failed, with a sentence that can be shown, and not the page itself. */
export function isRemoteFailure(error: unknown): boolean {
  return error instanceof Error && PREFIX.test(error.message);
}

/** A request that failed on its way is a failure like the main process's own. */
export async function answered<T>(action: () => Promise<Outcome<T>>): Promise<Outcome<T>> {
  try {
    return await action();
  } catch (error) {
    return { ok: false, error: failureText(error) } as Outcome<T>;
  }
}
