/**
 * What builds complained about, file by file. Files that are open show it as underlines, and a file opened later
 * shows what is held for it.
 */
import type * as Monaco from 'monaco-editor';
import type { BuildProblem } from '../../shared/tasks.ts';

/** Apart from the language servers' own markers. */
const OWNER = 'tarvik-build';

type Model = Pick<Monaco.editor.ITextModel, 'getLineCount' | 'getLineMaxColumn' | 'getWordAtPosition'>;

const byFile = new Map<string, BuildProblem[]>();
let editor: typeof Monaco | null = null;
let modelOf: (path: string) => Monaco.editor.ITextModel | null = () => null;

/** The editor is loaded when the first file opens; from then on it shows the markers. */
export function showMarkersIn(loaded: typeof Monaco, models: typeof modelOf): void {
  editor = loaded;
  modelOf = models;
  for (const file of byFile.keys()) markFile(file);
}

export function addProblems(problems: readonly BuildProblem[]): void {
  for (const problem of problems) {
    const held = byFile.get(problem.file);
    if (held) held.push(problem);
    else byFile.set(problem.file, [problem]);
  }
  for (const file of new Set(problems.map((problem) => problem.file))) markFile(file);
}

/** Drops what these tasks complained about; a step of a run goes by the run's console. */
export function resetProblems(taskIds: readonly string[]): void {
  if (taskIds.length === 0) return;
  for (const [file, held] of byFile) {
    const kept = held.filter((problem) => !taskIds.includes(problem.taskId));
    if (kept.length === held.length) continue;
    if (kept.length > 0) byFile.set(file, kept);
    else byFile.delete(file);
    markFile(file);
  }
}

export function allProblems(): BuildProblem[] {
  return [...byFile.values()].flat();
}

/** Underlines one file's problems, when it is open. */
export function markFile(file: string): void {
  const model = modelOf(file);
  if (!editor || !model) return;
  const { Error, Warning, Info } = editor.MarkerSeverity;
  const severities: Record<string, Monaco.MarkerSeverity> = { error: Error, warning: Warning };
  const markers = (byFile.get(file) ?? []).map(({ severity, message, source, ...place }) => ({
    ...extent(model, place.line, place.column),
    severity: severities[severity] ?? Info,
    message,
    source,
  }));
  editor.editor.setModelMarkers(model, OWNER, markers);
}

/** From the place named to the end of the word there, or of the line. The file may have changed since the build. */
function extent(model: Model, line: number, column: number) {
  const lineNumber = Math.min(Math.max(line, 1), model.getLineCount());
  const startColumn = Math.max(column, 1);
  const word = model.getWordAtPosition({ lineNumber, column: startColumn });
  return {
    startLineNumber: lineNumber,
    startColumn,
    endLineNumber: lineNumber,
    endColumn: word?.endColumn ?? model.getLineMaxColumn(lineNumber),
  };
}
