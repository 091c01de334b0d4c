import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { AgentContext } from '../../shared/agent-sessions.ts';
import { countIn, fieldsOf, parseFields, readRange, sameFolder, textIn } from './agent-files.ts';

const DAYS = 3;
const HEAD_BYTES = 64 * 1024;

/** Codex's files of the last days, the one written last first. */
export async function recentRollouts(home: string, days: number, today = new Date()): Promise<string[]> {
  const found = await Promise.all(
    Array.from({ length: days }, async (_, ago) => {
      const day = new Date(today.getFullYear(), today.getMonth(), today.getDate() - ago);
      const parts = [day.getFullYear(), day.getMonth() + 1, day.getDate()].map((part) => String(part).padStart(2, '0'));
      const folder = join(home, 'sessions', ...parts);
      const names = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.jsonl'));
      return Promise.all(
        names.map(async (name) => {
          const file = join(folder, name);
          return { file, written: (await stat(file).catch(() => null))?.mtimeMs };
        }),
      );
    }),
  );
  return found
    .flat()
    .flatMap(({ file, written }) => (written === undefined ? [] : [{ file, written }]))
    .sort((one, other) => other.written - one.written)
    .map(({ file }) => file);
}

/** The newest of them that was begun in a folder. */
export async function codexRollout(home: string, cwd: string): Promise<string | null> {
  for (const file of await recentRollouts(home, DAYS)) {
    const head = await readRange(file, 0, HEAD_BYTES);
    const first = parseFields(head?.split('\n', 1)[0] ?? null);
    const folder = first?.['type'] === 'session_meta' ? textIn(fieldsOf(first['payload'])?.['cwd']) : null;
    if (folder !== null && sameFolder(folder, cwd)) return file;
  }
  return null;
}

export function codexContext(text: string): AgentContext | null {
  let count: Omit<AgentContext, 'model'> | null = null;
  for (const line of text.split('\n').reverse()) {
    if (!count) {
      if (!line.includes('"token_count"')) continue;
      const info = fieldsOf(fieldsOf(parseFields(line)?.['payload'])?.['info']);
      const usage = fieldsOf(info?.['last_token_usage']);
      const total = countIn(info?.['model_context_window']);
      if (!usage || !total) continue;
      const sum = countIn(usage['input_tokens']) + countIn(usage['output_tokens']);
      count = { used: countIn(usage['total_tokens']) || sum, total };
    } else if (line.includes('"turn_context"')) {
      const model = textIn(fieldsOf(parseFields(line)?.['payload'])?.['model']);
      return { model: model || 'Codex', ...count };
    }
  }
  return count && { model: 'Codex', ...count };
}
