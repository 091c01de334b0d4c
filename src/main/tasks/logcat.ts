const PRIORITIES = 'VDIWEFA';
const LINE = /^\d\d-\d\d \d\d:\d\d:\d\d\.\d+\s+\d+\s+\d+\s+([VDIWEFA])\s/;

/** The priority letter of a line of an Android device's log; null for any other line. */
export function logcatPriority(line: string): string | null {
  return LINE.exec(line)?.[1] ?? null;
}

export function atLeast(line: string, minimum: string): boolean {
  const priority = logcatPriority(line);
  return priority !== null && PRIORITIES.indexOf(priority) >= PRIORITIES.indexOf(minimum);
}
