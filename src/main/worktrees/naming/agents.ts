import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inPrivateFolder } from '../../../core/files/private-folder.ts';
import type { Agent } from '../../../shared/agents.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { NAMING_SCHEMA } from './prompt.ts';

/** Runs the agent's program with these arguments; the question is already on its way. Answers what it printed. */
type Run = (args: string[]) => Promise<string>;

/** An agent that could not answer; the message is one sentence for the developer. */
export class NoAnswer extends Error {}

/** How each agent is asked one question, without tools and with a set form for its answer. */
export const ASKING: Record<string, (agent: Agent, run: Run) => Promise<unknown>> = {
  async claude(agent, run) {
    const printed = await run(
      // prettier-ignore
      [
        '-p', '--model', 'haiku', '--tools', '', '--strict-mcp-config', '--no-session-persistence',
        '--output-format', 'json', '--json-schema', NAMING_SCHEMA,
      ],
    );
    const said = parsed(printed);
    if (!isRecord(said)) throw new NoAnswer(`${agent.name} gave no answer.`);
    const result = typeof said.result === 'string' ? said.result : '';
    if (said.is_error === true) {
      throw new NoAnswer(result.trim().split('\n', 1)[0]!.trim() || `${agent.name} could not answer.`);
    }
    return isRecord(said.structured_output) ? said.structured_output : parsed(result);
  },

  async codex(agent, run) {
    return inPrivateFolder(async (folder) => {
      const [schema, answer] = [join(folder, 'schema.json'), join(folder, 'answer.json')];
      await writeFile(schema, NAMING_SCHEMA);
      await run(
        // prettier-ignore
        [
          'exec', '--ephemeral', '--skip-git-repo-check', '--sandbox', 'read-only', '--color', 'never',
          '-c', 'model_reasoning_effort="low"', '--output-schema', schema, '--output-last-message', answer, '-',
        ],
      );
      const text = await readFile(answer, 'utf8').catch(() => null);
      if (text === null) throw new NoAnswer(`${agent.name} gave no answer.`);
      return parsed(text.trim());
    });
  },
};

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
