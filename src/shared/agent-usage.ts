export type UsageTotals = {
  input: number;
  output: number;
  cacheWrite: number;
  cacheRead: number;
  cost: number; // US dollars
  unpriced: boolean;
};
export type UsageSummary = {
  readAt: number;
  periods: {
    id: 'today' | 'week' | 'month';
    totals: UsageTotals;
    rows: { agent: string; model: string; totals: UsageTotals }[];
  }[];
};

export type LimitWindow = { usedPercent: number; minutes: number | null; resetsAt: number | null };
export type CodexLimits = { agent: 'codex'; plan: string | null; windows: LimitWindow[]; at: number };
