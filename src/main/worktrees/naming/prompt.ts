import { branchInTheWay, branchProblem } from '../../../shared/branch-names.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { NameRequest } from '../../../shared/worktrees.ts';

const LONGEST_BRANCH = 60;
const LONGEST_TITLE = 60;
const LONGEST_DESCRIPTION = 4000;
const LONGEST_NAME = 200;
const MOST_EXAMPLES = 40;
const MOST_TAKEN = 200;

/** The form of an answer, which both agents hold themselves to. */
export const NAMING_SCHEMA = JSON.stringify({
  type: 'object',
  properties: { branch: { type: 'string' }, name: { type: 'string' } },
  required: ['branch', 'name'],
  additionalProperties: false,
});

/** A name that was refused, and why. */
export type Refusal = { branch: string; reason: string };
export type Named = { branch: string; name: string };

/** What a page asks, cut to what fits into a question; null when there is nothing to name. */
export function nameRequestOf(value: unknown): NameRequest | null {
  if (!isRecord(value) || typeof value.description !== 'string') return null;
  const description = value.description.trim().slice(0, LONGEST_DESCRIPTION);
  if (!description) return null;
  const names = (list: unknown, most: number) =>
    (Array.isArray(list) ? list : [])
      .filter((name): name is string => typeof name === 'string' && name !== '' && name.length <= LONGEST_NAME)
      .slice(0, most);
  return {
    description,
    agent: typeof value.agent === 'string' ? value.agent : '',
    examples: names(value.examples, MOST_EXAMPLES),
    taken: names(value.taken, MOST_TAKEN),
  };
}

export function namingPrompt({ description, examples, taken }: NameRequest, refused: Refusal | null): string {
  const listed = (names: string[]) => (names.length === 0 ? ['(none)'] : names.map((name) => `- ${name}`));
  return [
    'Name a new git branch, and a short title for it, for the work described at the end.',
    'Only name it: do not start the work, and do not use any tools.',
    '',
    `Branch: lowercase words joined by dashes, at most ${LONGEST_BRANCH} characters. Follow the way the`,
    "project's branches below are named, such as a prefix they share (a person's name, fix/, feat/). If the work names",
    'an issue id, such as ENG-412 or #318, put it in the branch. Never one of the taken branches.',
    'Title: two to five words, sentence case, no full stop.',
    '',
    "The project's branches:",
    ...listed(examples),
    '',
    'Taken branches:',
    ...listed(taken.filter((name) => !examples.includes(name))),
    ...(refused ? ['', `"${refused.branch}" was refused: ${refused.reason} Pick another.`] : []),
    '',
    'The work:',
    '<<<',
    description,
    '>>>',
  ].join('\n');
}

/** What an agent has answered: a name, one that cannot be used, or null for none. */
export function readNaming(answer: unknown, taken: readonly string[]): Named | { refused: Refusal } | null {
  if (!isRecord(answer) || typeof answer.branch !== 'string') return null;
  const branch = answer.branch.trim();
  if (!branch) return null;
  const tooLong = branch.length > LONGEST_BRANCH ? `It is longer than ${LONGEST_BRANCH} characters.` : null;
  const beside = branchInTheWay(branch, taken);
  const reason =
    tooLong ??
    branchProblem(branch) ??
    (taken.includes(branch) ? 'It is already a branch.' : null) ??
    (beside === null ? null : `Git cannot have it beside the branch ${beside}.`);
  if (reason) return { refused: { branch, reason } };
  const title = typeof answer.name === 'string' ? answer.name : '';
  const line = title
    .trim()
    .replace(/[\r\n]+/g, ' ')
    .replace(/\.+$/, '');
  return { branch, name: line.slice(0, LONGEST_TITLE).trim() };
}
