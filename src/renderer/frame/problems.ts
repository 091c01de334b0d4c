import type { BuildProblem } from '../../shared/tasks.ts';

const counted = (count: number, word: string) => (count === 1 ? `1 ${word}` : `${count} ${word}s`);

/** What the last build complained about, in a few words; null when it was neither an error nor a warning. */
export function problemCount(problems: readonly BuildProblem[]) {
  const of = (severity: BuildProblem['severity']) => problems.filter((each) => each.severity === severity).length;
  const [errors, warnings] = [of('error'), of('warning')];
  if (errors + warnings === 0) return null;
  const parts = [errors > 0 && counted(errors, 'error'), warnings > 0 && counted(warnings, 'warning')];
  const files = new Set(problems.map((problem) => problem.file)).size;
  return {
    text: parts.filter(Boolean).join(', '),
    origin: `From the last build, across ${counted(files, 'file')}.`,
    wrong: errors > 0,
  };
}
