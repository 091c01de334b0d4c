import type { Agent } from '../../shared/agents.ts';
import { CHAT_EFFORTS, type ChatMode } from '../../shared/chats.ts';
import { codexResumeLine, inMode, resumeLine, startLine } from './resuming.ts';

export type LaunchChoice = { model?: string; effort?: string };

const MODEL = /^[a-z][\w.-]{0,79}(?:\[1m\])?$/i;
const EFFORTS: ReadonlySet<string> = new Set(CHAT_EFFORTS);

/** What starts an agent in a shell; a choice that it would not understand is left out. */
export const launchLine = (agent: Agent, choice: LaunchChoice = {}): string =>
  lineWith(startLine(agent), agent, choice);

function lineWith(command: string, { id }: Agent, { model = '', effort = '' }: LaunchChoice): string {
  const words = [command];
  const codex = id === 'codex';
  if (MODEL.test(model) && model !== 'default') words.push(codex ? '-m' : '--model', `'${model}'`);
  if (EFFORTS.has(effort)) words.push(...(codex ? ['-c', `model_reasoning_effort=${effort}`] : ['--effort', effort]));
  return words.join(' ');
}

type ChatLaunch = { model: string | null; effort: string | null; mode: ChatMode };

/** What goes on with a chat's conversation in a shell, as the chat had it. */
export function carryLine(agent: Agent, session: string, { model, effort, mode }: ChatLaunch): string {
  const codex = agent.id === 'codex';
  const command = codex ? codexResumeLine(session) : resumeLine(session);
  const line = lineWith(command, agent, { model: model ?? '', effort: effort ?? '' });
  return codex ? line : inMode(line, mode);
}
