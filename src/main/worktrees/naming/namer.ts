import { mkdir } from 'node:fs/promises';
import { type Agent, agentById, AGENTS } from '../../../shared/agents.ts';
import type { Outcome } from '../../../shared/outcome.ts';
import type { NameRequest } from '../../../shared/worktrees.ts';
import { ASKING, NoAnswer } from './agents.ts';
import { type Named, nameRequestOf, namingPrompt, readNaming, type Refusal } from './prompt.ts';
import { runAgent, STOPPED } from './run-agent.ts';

const LIMIT = 30_000;
const ATTEMPTS = 2;

/** Has a coding agent name a worktree from a description of the work. One naming runs at a time: the last asked for. */
export class WorktreeNamer {
  #current: AbortController | null = null;

  constructor(
    /** Finds an agent's program by its command. */
    private findProgram: (command: string) => Promise<string | null>,
    /**
     * Where it is asked, with nothing in it: an agent runs the hooks that come with a repository, and asked this way it
     * never wants to know whether that is trusted.
     */
    private folder: string,
    /** How long (ms) an agent may think. */
    private limit = LIMIT,
  ) {}

  cancel(): void {
    this.#current?.abort();
    this.#current = null;
  }

  /** @param ownAgent the one that the project's worktrees start with, empty for none; null outside of a repository */
  async suggest(value: unknown, ownAgent: () => Promise<string | null>): Promise<Outcome<Named>> {
    this.cancel();
    const request = nameRequestOf(value);
    if (!request) return { ok: false, error: 'Nothing to name.' };
    const naming = new AbortController();
    this.#current = naming;
    try {
      return { ok: true, ...(await this.#name(request, ownAgent, naming.signal)) };
    } catch (error) {
      if (error instanceof NoAnswer) return { ok: false, error: error.message };
      throw error;
    } finally {
      if (this.#current === naming) this.#current = null;
    }
  }

  async #name(request: NameRequest, ownAgent: () => Promise<string | null>, stop: AbortSignal): Promise<Named> {
    const own = await ownAgent();
    const found = own !== null && (await this.#pickAgent([request.agent, own]));
    if (stop.aborted) throw new NoAnswer(STOPPED);
    if (own === null) throw new NoAnswer('This folder is not a git repository.');
    if (!found) throw new NoAnswer('Naming needs Claude Code or Codex.');
    const { agent, program } = found;
    const { folder } = this;
    await mkdir(folder, { recursive: true, mode: 0o700 });

    let refused: Refusal | null = null;
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const prompt = namingPrompt(request, refused);
      const question = { program, folder, prompt, limit: this.limit, stop };
      const answer = await ASKING[agent.id]!(agent, (args) => runAgent(agent, { ...question, args }));
      if (stop.aborted) throw new NoAnswer(STOPPED);
      const named = readNaming(answer, request.taken);
      if (!named) throw new NoAnswer(`${agent.name} gave no name.`);
      if (!('refused' in named)) return named;
      refused = named.refused;
    }
    throw new NoAnswer(`${agent.name} gave no name git takes.`);
  }

  /** The first of these agents that is installed, else any other. */
  async #pickAgent(wanted: string[]): Promise<{ agent: Agent; program: string } | null> {
    const agents = [...wanted.map(agentById), ...AGENTS].filter((agent) => agent !== null);
    for (const agent of new Set(agents)) {
      const program = await this.findProgram(agent.command);
      if (program) return { agent, program };
    }
    return null;
  }
}
