const PREFIX = /^Error invoking remote method '[^']*': (?:\w*Error: )?/;

/** What went wrong, as the main process said it: requests that fail carry a prefix that means nothing to people. */
export function failureText(error: unknown): string {
  return (error instanceof Error ? error.message : String(error)).replace(PREFIX, '');
}

/** Whether the main process failed, with a sentence that can be shown, and not the page itself. */
export function isRemoteFailure(error: unknown): boolean {
  return error instanceof Error && PREFIX.test(error.message);
}
