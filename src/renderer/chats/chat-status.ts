/** What a chat is doing, in a word or two. */
import type { Tone } from '../components/tones.ts';
import type { ChatThread } from './thread.ts';

export type ChatStatus = { id: 'asking' | 'working' | 'idle'; label: string; tone: Tone };

export function threadStatus({ questions, busy, thinking }: ChatThread): ChatStatus {
  if (questions.length > 0) return { id: 'asking', label: 'asks you', tone: 'warn' };
  if (busy) return { id: 'working', label: thinking ? 'thinking' : 'working', tone: 'ok' };
  return { id: 'idle', label: 'idle', tone: 'quiet' };
}

/** One for all of them, for the button that leads there. */
export function chatsSummary(statuses: readonly ChatStatus[]): ChatStatus {
  const count = (wanted: ChatStatus['id']) => statuses.filter(({ id }) => id === wanted).length;
  const [asking, working] = [count('asking'), count('working')];
  if (asking > 0) return { id: 'asking', label: asking === 1 ? 'asks you' : `${asking} ask you`, tone: 'warn' };
  if (working > 0) return { id: 'working', label: working === 1 ? 'working' : `${working} working`, tone: 'accent' };
  const { length } = statuses;
  const label = length === 0 ? 'no chats' : length === 1 ? '1 chat' : `${length} chats`;
  return { id: 'idle', label, tone: 'quiet' };
}
