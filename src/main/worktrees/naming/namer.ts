import { type Agent, agentById, AGENTS } from '../../../shared/agents.ts';
import type { Outcome } from '../../../shared/outcome.ts';
import type { NameRequest } from '../../../shared/worktrees.ts';
import { ASKING, NoAnswer } from './agents.ts';
import { type Named, nameRequestOf, namingPrompt, readNaming, type Refusal } from './prompt.ts';
import { runAgent, STOPPED } from './run-agent.ts';

const LIMIT = 30_000;
const ATTEMPTS = 2;

interface NamingPlace {
  /** Where the project's agent works: the repository's own checkout. */
  repository: string;
  /** The agent that the project's worktrees start with; empty for none. */
  agent: string;
}

/** Has a coding agent name a worktree from a description of the work. One naming runs at a time: the last asked for. */
export class WorktreeNamer {
  #current: AbortController | null = null;

  constructor(
    /** Finds an agent's program by its command. */
    private findProgram: (command: string) => Promise<string | null>,
    /** How long (ms) an agent may think. */
    private limit = LIMIT,
  ) {}

  cancel(): void {
    this.#current?.abort();
    this.#current = null;
  }

  async suggest(value: unknown, place: () => Promise<NamingPlace | null>): Promise<Outcome<Named>> {
    this.cancel();
    const request = nameRequestOf(value);
    if (!request) return { ok: false, error: 'Nothing to name.' };
    const naming = new AbortController();
    this.#current = naming;
    try {
      return { ok: true, ...(await this.#name(request, place, naming.signal)) };
    } catch (error) {
      if (error instanceof NoAnswer) return { ok: false, error: error.message };
      throw error;
    } finally {
      if (this.#current === naming) this.#current = null;
    }
  }

  async #name(request: NameRequest, where: () => Promise<NamingPlace | null>, stop: AbortSignal): Promise<Named> {
    const place = await where();
    const found = place && (await this.#pickAgent([request.agent, place.agent]));
    if (stop.aborted) throw new NoAnswer(STOPPED);
    if (!place) throw new NoAnswer('This folder is not a git repository.');
    if (!found) throw new NoAnswer('Naming needs Claude Code or Codex.');
    const { agent, program } = found;

    let refused: Refusal | null = null;
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const prompt = namingPrompt(request, refused);
      const question = { program, folder: place.repository, prompt, limit: this.limit, stop };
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
