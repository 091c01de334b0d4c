const PRIORITIES = 'VDIWEFA';
const LINE = /^\d\d-\d\d \d\d:\d\d:\d\d\.\d+\s+\d+\s+\d+\s+([VDIWEFA])\s/;

/** The priority letter of a line of an Android device's log; null for any other line. */
function logcatPriority(line: string): string | null {
  return LINE.exec(line)?.[1] ?? null;
}

/** Date, time, process and thread, priority and tag stand before what a line says. */
const HEAD = /^\d\d-\d\d \d\d:\d\d:\d\d\.\d+\s+\d+\s+\d+\s+[VDIWEFA]\s+(.*?)\s*: ?/;

/** Stands in a console before what one process of an app says. */
export const PROCESS_BEGINS = '▸ Log for ';

/** The line by which an app tells why it crashed, out of its log; null where it says nothing of the kind. */
export function crashReason(lines: readonly string[]): string | null {
  const said = lines.map((line) => ({ tag: HEAD.exec(line)?.[1], text: line.replace(HEAD, '').trim() }));
  const isStart = ({ text }: { text: string }) => /^(?:FATAL EXCEPTION\b|Fatal signal \d)/.test(text);
  const start = said.findLastIndex(isStart);
  if (start < 0) return null;
  const { tag, text } = said[start]!;
  if (text.startsWith('Fatal signal')) return text;
  const trace = said
    .slice(start + 1)
    .filter((line) => line.tag === tag && !/^(?:Process: |PID: |at |\.\.\. )/.test(line.text));
  // The last cause is the first thing that went wrong.
  const cause = trace.findLast((line) => line.text.startsWith('Caused by: ')) ?? trace[0];
  return cause?.text.replace('Caused by: ', '') ?? null;
}

export function atLeast(line: string, minimum: string): boolean {
  const priority = logcatPriority(line);
  return priority !== null && PRIORITIES.indexOf(priority) >= PRIORITIES.indexOf(minimum);
}
