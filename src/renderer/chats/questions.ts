/** What an agent lets the person choose, and how it is answered. */
import { isRecord } from '../../shared/is-record.ts';
import { textIn } from './steps.ts';

export interface ChoiceQuestion {
  question: string;
  options: { label: string; description: string }[];
  /** Several may be picked. */
  multi: boolean;
}

/** By question: the labels, in the order in which they were picked. */
export type Picks = Readonly<Record<string, readonly string[]>>;

/** As long as a question stands: whoever looks something up in another chat finds what they had picked. */
export const picksOf = new WeakMap<object, Picks>();

export const recordsIn = (value: unknown): Record<string, unknown>[] =>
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
