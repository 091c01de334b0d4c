/** What HTTP can carry. Asked before something is sent: an app would only see that it failed. */

/** One sentence on the first line that cannot be sent; null when all can. A value of null removes the header. */
export function faultOfHeaders(headers: Iterable<readonly [name: string, value: string | null]>): string | null {
  for (const [name, value] of headers) {
    if (!/^[\w!#$%&'*+.^`|~-]+$/.test(name)) return `“${name}” cannot be the name of a header.`;
    if (/[^\t\x20-\x7e\x80-\xff]/.test(value ?? ''))
      return `The header ${name} holds a character that HTTP does not know.`;
  }
  return null;
}

/** Those below 200 announce an answer, and whoever asked would go on waiting for it. */
export const faultOfStatus = (status: number): string | null =>
  Number.isInteger(status) && status >= 200 && status <= 999 ? null : 'An answer’s status is a number from 200 to 999.';

/** Whether a body of that type comes bit by bit, and may never end: whoever waits for all of it waits for ever. */
export const isEndless = (contentType: string | null | undefined): boolean =>
  /^\s*(text\/event-stream|multipart\/x-mixed-replace|application\/([\w.-]*ndjson|jsonl|json-seq|stream\+json|grpc|connect\+))/i.test(
    contentType ?? '',
  );
