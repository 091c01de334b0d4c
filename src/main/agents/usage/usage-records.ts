/** Reads single lines of the agents' conversation files: who used how many tokens, and when. */
import { countIn, type Fields, fieldsOf, parseFields, textIn } from '../agent-files.ts';
import { costOf, normaliseModel, type Tokens } from './prices.ts';

export type UsageRecord = {
  agent: 'claude' | 'codex';
  model: string;
  at: number;
  tokens: Tokens;
  /** US dollars; null without a price. */
  cost: number | null;
  /** Names the answer in every file that holds a copy of it; empty where nothing does. */
  key: string;
};

export type LineReader = {
  /** Words of which a line that counts holds one: most lines need not be read further. */
  marks: readonly Buffer[];
  read(line: string): UsageRecord | null;
};

const timeIn = (line: Fields | null): number => Date.parse(textIn(line?.['timestamp']) ?? '');

export function claudeUsage(): LineReader {
  return { marks: [Buffer.from('"type":"assistant"')], read: readClaudeLine };
}

function readClaudeLine(text: string): UsageRecord | null {
  const line = parseFields(text);
  const message = fieldsOf(line?.['message']);
  const usage = fieldsOf(message?.['usage']);
  const model = textIn(message?.['model']);
  const at = timeIn(line);
  if (line?.['type'] !== 'assistant' || !usage || !model || model.startsWith('<') || Number.isNaN(at)) return null;
  const cacheWrite = countIn(usage['cache_creation_input_tokens']);
  const hour = countIn(fieldsOf(usage['cache_creation'])?.['ephemeral_1h_input_tokens']);
  const tokens = {
    input: countIn(usage['input_tokens']),
    output: countIn(usage['output_tokens']),
    cacheRead: countIn(usage['cache_read_input_tokens']),
    cacheWrite,
    cacheWriteHour: Math.min(hour, cacheWrite),
  };
  if (sumOf(tokens) === 0) return null;
  const [id, request] = [textIn(message?.['id']) ?? '', textIn(line['requestId']) ?? ''];
  const cost = costOf(model, tokens, usage['speed'] === 'fast');
  const key = id || request ? `${id}:${request}` : '';
  return { agent: 'claude', model: normaliseModel(model), at, tokens, cost, key };
}

/** One for each file: a line may hold the model, or repeat what was reported before. */
export function codexUsage(): LineReader {
  let model = 'codex';
  let reported = 0;
  return {
    marks: [Buffer.from('"token_count"'), Buffer.from('"turn_context"')],
    read(text) {
      const line = parseFields(text);
      const payload = fieldsOf(line?.['payload']);
      if (line?.['type'] === 'turn_context') model = textIn(payload?.['model']) || model;
      const info = payload?.['type'] === 'token_count' ? fieldsOf(payload['info']) : null;
      const usage = fieldsOf(info?.['last_token_usage']);
      if (!usage) return null;
      const total = fieldsOf(info?.['total_token_usage']);
      if (total) {
        const sum = countIn(total['total_tokens']);
        if (sum === reported) return null;
        reported = sum;
      }
      const cacheRead = countIn(usage['cached_input_tokens']);
      const input = Math.max(0, countIn(usage['input_tokens']) - cacheRead);
      const tokens = { input, output: countIn(usage['output_tokens']), cacheRead, cacheWrite: 0, cacheWriteHour: 0 };
      const at = timeIn(line);
      if (Number.isNaN(at) || sumOf(tokens) === 0) return null;
      return { agent: 'codex', model, at, tokens, cost: null, key: '' };
    },
  };
}

export const sumOf = ({ input, output, cacheRead, cacheWrite }: Tokens): number =>
  input + output + cacheRead + cacheWrite;
