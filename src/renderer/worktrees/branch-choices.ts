/** What the dialog for a new worktree offers. */
import { type ChatModel, isChatEffort } from '../../shared/chats.ts';
import { type BranchInfo, refOf } from '../../shared/git.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { choicesOf, EFFORT_LABELS } from '../agents/model-choice.ts';

/** A branch that a worktree could check out. */
export type BranchCandidate = {
  /** The local branch that the worktree will be on. */
  branch: string;
  /** What is shown and searched: the full name. */
  label: string;
  remote: boolean;
  ref: string;
  /** The remote branch that the local one follows. */
  startPoint?: string;
};
type Choice = { value: string; label: string; hint?: string };

/** git reads thousands of branches at once: one collator for all comparisons is many times faster than none. */
const { compare } = new Intl.Collator();
const byLabel = (a: { label: string }, b: { label: string }) => compare(a.label, b.label);

/** Of "origin/fix/one" it is "fix/one"; a local branch has just its name. */
const localName = ({ name, remote }: BranchInfo): string => (remote ? name.slice(name.indexOf('/') + 1) : name);
const isUsable = (branch: BranchInfo): boolean => !branch.unborn && !['', 'HEAD'].includes(localName(branch));

/** Every branch that is checked out nowhere, local ones first. */
export function branchCandidates(branches: BranchInfo[], worktrees: WorktreeRow[]): BranchCandidate[] {
  const out = new Set(worktrees.map((row) => row.branch));
  const local = new Set(branches.filter((branch) => !branch.remote).map((branch) => branch.name));
  const found = new Map<string, BranchCandidate>();
  for (const branch of branches) {
    const name = localName(branch);
    if (!isUsable(branch) || out.has(name) || found.has(refOf(branch)) || (branch.remote && local.has(name))) continue;
    const { remote, name: label } = branch;
    const ref = refOf(branch);
    found.set(ref, { branch: name, label, remote, ref, ...(remote && { startPoint: ref }) });
  }
  const all = [...found.values()];
  return [
    ...all.filter((candidate) => !candidate.remote).sort(byLabel),
    ...all.filter((candidate) => candidate.remote).sort(byLabel),
  ];
}

export function matching(candidates: BranchCandidate[], query: string): BranchCandidate[] {
  const wanted = query.trim().toLowerCase();
  return wanted ? candidates.filter(({ label }) => label.toLowerCase().includes(wanted)) : candidates;
}

/** Where a new branch may start: where the window stands, then where the project does, then everywhere else. */
export function baseChoices(branches: BranchInfo[], current: string | null, project: string | null): Choice[] {
  const named = (list: BranchInfo[]) =>
    list.map((branch) => ({ value: refOf(branch), label: branch.name })).sort(byLabel);
  const usable = branches.filter(isUsable);
  const names = new Set(usable.filter((branch) => !branch.remote).map(({ name }) => name));
  const local = usable.filter((branch) => !branch.remote && branch.name !== current);
  return [
    { value: '', label: current ?? 'HEAD', hint: 'current' },
    ...named(local.filter((branch) => branch.name === project)).map((choice) => ({ ...choice, hint: 'project' })),
    ...named(local.filter((branch) => branch.name !== project)),
    ...named(usable.filter((branch) => branch.remote)).map((choice) =>
      names.has(choice.label) ? { ...choice, hint: 'remote' } : choice,
    ),
  ];
}

const DEFAULT: Choice = { value: '', label: 'Default' };
const EFFORTS: Record<string, string[]> = {
  claude: ['low', 'medium', 'high', 'xhigh', 'max'],
  codex: ['minimal', 'low', 'medium', 'high', 'xhigh'],
};

/** The agent's own list once it is known, else the models that it always has. */
export function modelChoices(agent: string, models: readonly ChatModel[]): Choice[] {
  const own = choicesOf(models).filter(({ engine }) => engine === agent);
  return [DEFAULT, ...own.flatMap(({ value, label }) => (value ? [{ value, label }] : []))];
}

/** Empty for an agent that has none. */
export function effortChoices(agent: string, model: string, models: readonly ChatModel[]): Choice[] {
  const own = models.find((listed) => listed.engine === agent && (listed.value ?? '') === model);
  const efforts = (own?.efforts ?? EFFORTS[agent] ?? []).filter(isChatEffort);
  return efforts.length === 0 ? [] : [DEFAULT, ...efforts.map((value) => ({ value, label: EFFORT_LABELS[value] }))];
}

/** A long folder as its beginning and its end. */
export function whereLine(folder: string): string {
  const short = folder.replace(/^\/(Users|home)\/[^/]+/, '~');
  const parts = short.split('/');
  return short.length <= 36 || parts.length < 4 ? short : `${parts[0]}/…/${parts.at(-1)}`;
}
