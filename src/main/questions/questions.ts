import type { Page } from '../../desktop/channels.ts';
import { agents } from '../../shared/channels/agents.ts';
import type { Answers, Call } from '../../shared/channels/kinds.ts';
import type { AgentProject, MoveOutcome, WorktreeMove } from '../../shared/agent-worktrees.ts';

type Limits = { run: number; worktrees: number; move: number };
const LIMITS: Limits = { run: 120_000, worktrees: 15_000, move: 120_000 };

/**
 * What only the page can do, because it holds the state: the main process asks, numbered, and takes a fallback when
 * no answer comes in time, or none can come any more because the page has gone.
 */
export class PageQuestions {
  /** Runs are counted apart: their answers come on a channel of their own. */
  readonly runs = new Waiting();
  readonly others = new Waiting();

  constructor(
    private page: () => Page | null,
    private limits: Limits = LIMITS,
  ) {}

  /** Starts a run as if Run had been pressed in that folder; refused when the window stands elsewhere. */
  async startRun(folder: string, deviceId: string, variantId: string | null = null): Promise<Told> {
    const page = this.page();
    if (!page) return { ok: false, error: 'Tarvik has no window open.' };
    const silence: Told = { ok: false, error: 'Tarvik did not start the run.' };
    return told(
      await this.runs.ask(page, agents.onRunRequest, [folder, deviceId, variantId], this.limits.run, silence),
    );
  }

  /** The open projects with their worktrees and agents; null when the page cannot say. */
  async worktrees(): Promise<AgentProject[] | null> {
    const answer = await this.#ask(agents.onWorktreesRequest, [], this.limits.worktrees, null);
    return Array.isArray(answer) ? answer : null;
  }

  async moveWorktree(move: WorktreeMove): Promise<MoveOutcome> {
    const silence: MoveOutcome = { ok: false, error: 'Tarvik did not answer.' };
    const answer = await this.#ask(agents.onWorktreeMove, [move], this.limits.move, silence);
    const { note } = fieldsOf(answer);
    return { ...told(answer), ...(typeof note === 'string' ? { note } : {}) };
  }

  /** A page that was reloaded or closed forgets what it was asked. */
  forget(page: Page): void {
    this.runs.giveUp(page);
    this.others.giveUp(page);
  }

  async #ask(question: Answers<Call>, args: unknown[], limit: number, silence: unknown): Promise<unknown> {
    const page = this.page();
    return page ? this.others.ask(page, question, args, limit, silence) : silence;
  }
}

/** Questions that wait for their answer, by number; a number is never used twice. */
class Waiting {
  #waiting = new Map<unknown, { page: Page; silence: unknown; resolve: (answer: unknown) => void }>();
  #last = 0;

  ask(page: Page, question: Answers<Call>, args: unknown[], limit: number, silence: unknown): Promise<unknown> {
    const id = ++this.#last;
    return new Promise((resolve) => {
      const timer = setTimeout(() => this.answer(id, silence), limit);
      const answered = (answer: unknown) => {
        clearTimeout(timer);
        resolve(answer);
      };
      this.#waiting.set(id, { page, silence, resolve: answered });
      page.send(question.channel, id, ...args);
    });
  }

  /** Passes on the first answer to a number; one that comes late, or was never asked for, changes nothing. */
  answer(id: unknown, answer: unknown): void {
    const question = this.#waiting.get(id);
    this.#waiting.delete(id);
    question?.resolve(answer);
  }

  giveUp(page: Page): void {
    for (const [id, question] of this.#waiting) if (question.page === page) this.answer(id, question.silence);
  }
}

type Told = { ok: boolean; error?: string };

/** What a page's answer says of success; only what is exactly true counts. */
function told(answer: unknown): Told {
  const { ok, error } = fieldsOf(answer);
  return { ok: ok === true, ...(typeof error === 'string' ? { error } : {}) };
}

const fieldsOf = (value: unknown): Record<string, unknown> => Object(value);
