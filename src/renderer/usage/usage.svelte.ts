/** How full the memory of the agent in front is, how much of a plan is used, and what agents cost. */
import type { AgentContext } from '../../shared/agent-sessions.ts';
import type { CodexLimits, UsageSummary } from '../../shared/agent-usage.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { readText, writeText } from '../state/storage.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import type { UsageShow } from './usage-words.ts';

const AGENT_LIMITS_MS = 60_000;
const SHOW_KEY = 'tarvik.usage.show';
const DETAIL_KEY = 'tarvik.usage.detail';

export class Usage {
  #context = $state.raw<{ terminalId: string; context: AgentContext } | null>(null);
  agentLimits = $state.raw<CodexLimits | null>(null);
  /** A month of conversations: read only for somebody who looks. */
  agentUsage = $state.raw<UsageSummary | null>(null);
  usageShow = $state<UsageShow>(readText(SHOW_KEY) === 'left' ? 'left' : 'used');
  usageDetail = $state<'detailed' | 'compact'>(readText(DETAIL_KEY) === 'compact' ? 'compact' : 'detailed');
  #readingLimits = false;
  #readingUsage = false;

  /** The agent that one works with: in the focused pane, else the first one in sight. */
  readonly frontAgentTerminal: string | null = $derived.by(() => {
    const groups = [this.sections.focusedGroup, ...this.sections.paneGroups];
    const fronts = groups.flatMap((group) => group?.activeId ?? []);
    return fronts.find((id) => this.terminals.shell(id)?.agent) ?? null;
  });

  readonly agentContext: AgentContext | null = $derived(
    this.#context?.terminalId === this.frontAgentTerminal ? (this.#context?.context ?? null) : null,
  );

  constructor(
    private sections: Sections,
    private terminals: Terminals,
  ) {
    terminals.surveyed.add(() => void this.refreshAgentContext());
  }

  start(): void {
    const look = () => {
      if (document.visibilityState === 'visible') void this.refreshAgentLimits();
    };
    look();
    addEventListener('focus', look);
    setInterval(look, AGENT_LIMITS_MS);
  }

  async refreshAgentContext(): Promise<void> {
    const terminalId = this.frontAgentTerminal;
    const shell = terminalId === null ? undefined : this.terminals.shell(terminalId);
    if (terminalId === null || !shell?.agent) return void (this.#context = null);
    if (document.visibilityState !== 'visible') return;
    const { agent, agentPid: pid, cwd } = shell;
    const context = await tarvik.agents.context({ agent, pid, cwd }).catch(() => null);
    if (terminalId !== this.frontAgentTerminal || !context) return;
    const known = this.agentContext;
    const isSame = known?.used === context.used && known.total === context.total && known.model === context.model;
    if (!isSame) this.#context = { terminalId, context };
  }

  async refreshAgentLimits(): Promise<void> {
    if (this.#readingLimits) return;
    this.#readingLimits = true;
    try {
      this.agentLimits = await tarvik.agents.limits();
    } catch {
      // What was known goes on to count.
    } finally {
      this.#readingLimits = false;
    }
  }

  async refreshAgentUsage(): Promise<void> {
    if (this.#readingUsage) return;
    this.#readingUsage = true;
    try {
      this.agentUsage = await tarvik.agents.usage();
    } catch {
      // Last time's figures stay.
    } finally {
      this.#readingUsage = false;
    }
  }

  setUsageShow(show: UsageShow): void {
    this.usageShow = show;
    writeText(SHOW_KEY, show);
  }

  setUsageDetail(detail: 'detailed' | 'compact'): void {
    this.usageDetail = detail;
    writeText(DETAIL_KEY, detail);
  }
}
