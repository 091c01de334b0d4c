import type { Outcome } from '../shared/outcome.ts';

/** What went wrong, as the main process said it: requests that fail carry a prefix that means nothing to people. */
export function failureText(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  return text.replace(/^Error invoking remote method '[^']*': (?:\w*Error: )?/, '');
}

/** A request that failed on its way is a failure like the main process's own. */
export async function answered<T>(action: () => Promise<Outcome<T>>): Promise<Outcome<T>> {
  try {
    return await action();
  } catch (error) {
    return { ok: false, error: failureText(error) } as Outcome<T>;
  }
}
