/** What an agent asks before it goes on, and how it is answered. */
import { isRecord } from '../../shared/is-record.ts';
import { baseName, plainName, shortUrl, textIn } from './steps.ts';

export interface ChoiceQuestion {
  question: string;
  options: { label: string; description: string }[];
  /** Several may be picked. */
  multi: boolean;
}

/** By question: the labels, in the order in which they were picked. */
export type Picks = Readonly<Record<string, readonly string[]>>;

const recordsIn = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.map((entry) => (isRecord(entry) ? entry : {})) : [];

export function choiceQuestions(input: Record<string, unknown>): ChoiceQuestion[] {
  return recordsIn(input['questions'])
    .map((entry) => ({
      question: textIn(entry, 'question'),
      options: recordsIn(entry['options'])
        .map((option) => ({ label: textIn(option, 'label'), description: textIn(option, 'description') }))
        .filter(({ label }) => label !== ''),
      multi: entry['multiSelect'] === true,
    }))
    .filter(({ question, options }) => question !== '' && options.length > 0);
}

export function choiceAnswer(input: Record<string, unknown>, picks: Picks): Record<string, unknown> {
  const answers = Object.entries(picks).flatMap(([question, labels]) =>
    labels.length > 0 ? [[question, labels.join(', ')]] : [],
  );
  return { ...input, answers: Object.fromEntries(answers) };
}

/** Codex asks once for all the files that it is about to change. */
export const changesIn = (input: Record<string, unknown>): Record<string, unknown>[] => recordsIn(input['changes']);

/** What is asked, in one line. */
export function askedIn(tool: string, input: Record<string, unknown>): string {
  return (tool === 'AskUserQuestion' && choiceQuestions(input)[0]?.question) || questionLine(tool, input);
}

export function questionLine(tool: string, input: Record<string, unknown>): string {
  switch (tool) {
    case 'Write':
      return `Create ${baseName(textIn(input, 'file_path'))}?`;
    case 'Edit':
    case 'MultiEdit':
      if (changesIn(input).length > 1) return `Edit ${changesIn(input).length} files?`;
      // Codex may ask before it has said what it is about.
      return `Edit ${baseName(textIn(input, 'file_path')) || 'files'}?`;
    case 'NotebookEdit':
      return `Edit ${baseName(textIn(input, 'notebook_path'))}?`;
    case 'Bash':
      return 'Run this command?';
    case 'WebFetch':
      return `Open ${shortUrl(textIn(input, 'url'))}?`;
    case 'WebSearch':
      return 'Search the web?';
    case 'ExitPlanMode':
      return 'Ready to start?';
    default:
      return `Use ${plainName(tool)}?`;
  }
}
