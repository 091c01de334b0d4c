import type { BuildProblem } from '../../shared/tasks.ts';
import { counted } from '../../shared/words.ts';
import { hasWords } from '../search/has-words.ts';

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

const GRAVEST: BuildProblem['severity'][] = ['error', 'warning', 'info'];

/** The problems by file, those with an error first. */
export function problemGroups(problems: readonly BuildProblem[], query: string, relative: (file: string) => string) {
  const rank = ({ severity }: BuildProblem) => GRAVEST.indexOf(severity);
  const found = problems
    .filter((problem) => hasWords(`${relative(problem.file)} ${problem.message} ${problem.source}`, query))
    .sort((a, b) => rank(a) - rank(b));
  const files = [...new Set(found.map(({ file }) => file))];
  return files.map((file) => ({ title: relative(file), rows: found.filter((problem) => problem.file === file) }));
}
