/** What a chat is doing, in a word or two. */
import { counted } from '../../shared/words.ts';
import type { Tone } from '../components/tones.ts';
import type { Shell } from '../terminals/shell.svelte.ts';
import { plainLine } from './steps.ts';
import type { ChatThread } from './thread.ts';

export type ChatStatus = {
  id: 'asking' | 'working' | 'idle' | 'starting' | 'exited' | 'stopped';
  label: string;
  tone: Tone;
};

export function threadStatus({ items, questions, busy, thinking }: ChatThread): ChatStatus {
  if (questions.length > 0) return { id: 'asking', label: 'asks you', tone: 'warn' };
  if (busy) return { id: 'working', label: thinking ? 'thinking' : 'working', tone: 'ok' };
  const last = items.findLast(({ kind }) => kind === 'text' || kind === 'user');
  return { id: 'idle', label: (last?.kind === 'text' && plainLine(last.text)) || 'idle', tone: 'quiet' };
}

/** Of a chat that is a shell, as far as the agent's screen tells. */
export function shellStatus(shell: Pick<Shell, 'agent' | 'screen'> | undefined, isStarting: boolean): ChatStatus {
  if (!shell?.agent && isStarting) return { id: 'starting', label: 'starting', tone: 'ok' };
  if (!shell) return { id: 'stopped', label: 'not running', tone: 'quiet' };
  if (!shell.agent) return { id: 'exited', label: 'agent exited', tone: 'quiet' };
  if (!shell.screen) return { id: 'working', label: 'agent running', tone: 'ok' };
  const { question, working } = shell.screen;
  if (question) return { id: 'asking', label: 'asks you', tone: 'warn' };
  if (!working) return { id: 'idle', label: 'agent idle', tone: 'quiet' };
  return { id: 'working', label: working.split(/[\s…]/, 1)[0]!.toLowerCase() || 'working', tone: 'ok' };
}

/** One for all of them, for the button that leads there. */
export function chatsSummary(statuses: readonly ChatStatus[]): ChatStatus {
  const count = (...wanted: ChatStatus['id'][]) => statuses.filter(({ id }) => wanted.includes(id)).length;
  const [asking, working] = [count('asking'), count('working', 'starting')];
  if (asking > 0) return { id: 'asking', label: asking === 1 ? 'asks you' : `${asking} ask you`, tone: 'warn' };
  if (working > 0) return { id: 'working', label: working === 1 ? 'working' : `${working} working`, tone: 'accent' };
  const { length } = statuses;
  const label = length === 0 ? 'no chats' : counted(length, 'chat');
  return { id: 'idle', label, tone: 'quiet' };
}
