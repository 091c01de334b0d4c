/** How much of the developer's plan Codex has used, as it last wrote into its conversations. */
import { stat } from 'node:fs/promises';
import type { CodexLimits, LimitWindow } from '../../shared/agent-usage.ts';
import { agentHomes, countIn, fieldsOf, parseFields, readRange, textIn } from './agent-files.ts';
import { recentRollouts } from './codex-context.ts';

const DAYS = 8;
const MOST_FILES = 6;
const TAIL_BYTES = 512 * 1024;

export class LimitsReader {
  #last: { file: string; size: number; limits: CodexLimits } | null = null;

  async read(today = new Date(), home = agentHomes().codex): Promise<CodexLimits | null> {
    for (const file of (await recentRollouts(home, DAYS, today)).slice(0, MOST_FILES)) {
      const size = (await stat(file).catch(() => null))?.size;
      if (size === undefined) continue;
      if (this.#last?.file === file && this.#last.size === size) return this.#last.limits;
      const limits = codexLimits((await readRange(file, Math.max(0, size - TAIL_BYTES), TAIL_BYTES)) ?? '');
      if (!limits) continue;
      this.#last = { file, size, limits };
      return limits;
    }
    return null;
  }
}

function codexLimits(text: string): CodexLimits | null {
  for (const line of text.split('\n').reverse()) {
    if (!line.includes('"rate_limits"')) continue;
    const fields = parseFields(line);
    const payload = fieldsOf(fields?.['payload']);
    const limits = fieldsOf(payload?.['rate_limits']);
    const at = Date.parse(textIn(fields?.['timestamp']) ?? '');
    if (payload?.['type'] !== 'token_count' || !limits || Number.isNaN(at)) continue;
    const windows = [limits['primary'], limits['secondary']]
      .flatMap(limitWindow)
      .sort((one, other) => (one.minutes ?? Infinity) - (other.minutes ?? Infinity));
    if (windows.length > 0) return { agent: 'codex', plan: textIn(limits['plan_type']) || null, windows, at };
  }
  return null;
}

function limitWindow(value: unknown): LimitWindow[] {
  const fields = fieldsOf(value);
  const used = fields?.['used_percent'];
  if (typeof used !== 'number' || !Number.isFinite(used)) return [];
  const [minutes, seconds] = [countIn(fields!['window_minutes']), countIn(fields!['resets_at'])];
  const usedPercent = Math.min(100, Math.max(0, used));
  return [{ usedPercent, minutes: minutes || null, resetsAt: seconds ? seconds * 1_000 : null }];
}
