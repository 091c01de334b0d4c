import type { AgentContext } from '../../shared/agent-sessions.ts';
import { countIn, fieldsOf, parseFields, textIn } from './agent-files.ts';

const WINDOW = 200_000;
const LONG_WINDOW = 1_000_000;

/** The newest use of the main conversation in the end of a transcript. */
export function claudeContext(text: string): AgentContext | null {
  for (const line of text.split('\n').reverse()) {
    // Cheap tests first: most lines are long, and none of them is of interest.
    if (!line.includes('"type":"assistant"') || !line.includes('"usage"')) continue;
    const entry = parseFields(line);
    if (entry?.['type'] !== 'assistant' || entry['isSidechain'] === true) continue;
    const message = fieldsOf(entry['message']);
    const usage = fieldsOf(message?.['usage']);
    const named = textIn(message?.['model']);
    if (!usage || !named || named.startsWith('<')) continue;
    const parts = ['input_tokens', 'cache_creation_input_tokens', 'cache_read_input_tokens', 'output_tokens'];
    const used = parts.reduce((sum, part) => sum + countIn(usage[part]), 0);
    if (!used) continue;
    const model = named.replace(/-\d{8}$/, '');
    return { model: model.replace(/\[[^\]]*\]$/, '').replace(/-\d{8}$/, ''), used, total: claudeWindow(model) };
  }
  return null;
}

/** How many tokens a model takes in. */
export function claudeWindow(model: string): number {
  if (/\[1m\]$/i.test(model)) return LONG_WINDOW;
  const [, major, minor = ''] = /^claude-(?:opus|sonnet|fable|mythos)-(\d+)(?:-(\d+))?/.exec(model) ?? [];
  if (major === undefined) return WINDOW;
  // A longer number is a date.
  const release = minor.length > 2 ? 0 : Number(minor);
  return Number(major) > 4 || (Number(major) === 4 && release >= 6) ? LONG_WINDOW : WINDOW;
}
