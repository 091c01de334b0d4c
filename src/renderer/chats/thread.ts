/**
 * A conversation as the page draws it. Events of the agent are folded into it; nothing is changed in place, so that what
 * stays the same stays drawn.
 */
import { type ChatEvent, type ChatJob, endsDelay } from '../../shared/chats.ts';

type TextItem = { kind: 'text'; key: string; text: string; streaming: boolean };
export type ToolStep = {
  kind: 'tool';
  key: string;
  name: string;
  input: Record<string, unknown>;
  output: string | null;
  state: 'running' | 'done' | 'failed' | 'declined' | 'stopped';
};
/** Of an older picture nothing is known but that there was one: null. */
type UserItem = { kind: 'user'; key: string; text: string; images: (string | null)[] };
/** `passing`: it says what is so at the moment, and goes with it. */
type NoticeItem = { kind: 'notice'; key: string; text: string; tone: 'quiet' | 'danger'; passing?: true };
export type ThreadItem = TextItem | ToolStep | UserItem | NoticeItem;

const isPassing = (item: ThreadItem): boolean => item.kind === 'notice' && item.passing === true;

export type PermissionRequest = Omit<Extract<ChatEvent, { kind: 'permission' }>, 'kind'>;

export interface ChatThread {
  items: readonly ThreadItem[];
  /** A turn is under way. */
  busy: boolean;
  thinking: boolean;
  /** What waits for the person, the oldest first. */
  questions: readonly PermissionRequest[];
  /** The agent runs. */
  live: boolean;
  /** What the agent runs in the background, also between turns. */
  jobs: readonly ChatJob[];
  /** The person asked the turn to stop. */
  stopping: boolean;
  /** Of the last message or notice, which have no id of their own. */
  serial: number;
}

export const EMPTY_THREAD: ChatThread = {
  items: [],
  busy: false,
  thinking: false,
  questions: [],
  live: false,
  jobs: [],
  stopping: false,
  serial: 0,
};

/** A chat has no such command. */
const SIGN_IN = 'A chat cannot do that. Run “claude” in a shell and sign in there, then send it again.';

/** Nothing goes on any more: what was running has stopped. */
const settle = (items: readonly ThreadItem[]): ThreadItem[] =>
  items.map((item) => {
    if (item.kind === 'tool' && item.state === 'running') return { ...item, state: 'stopped' };
    return item.kind === 'text' && item.streaming ? { ...item, streaming: false } : item;
  });

export function addUserMessage(thread: ChatThread, text: string, images: (string | null)[] = []): ChatThread {
  const serial = thread.serial + 1;
  const item: UserItem = { kind: 'user', key: `user-${serial}`, text, images };
  return { ...thread, serial, items: [...thread.items, item], busy: true, thinking: false };
}

export function addNotice(thread: ChatThread, text: string, tone: NoticeItem['tone']): ChatThread {
  const serial = thread.serial + 1;
  return { ...thread, serial, items: [...thread.items, { kind: 'notice', key: `notice-${serial}`, text, tone }] };
}

export const markStopping = (thread: ChatThread): ChatThread => (thread.busy ? { ...thread, stopping: true } : thread);

export const answerQuestion = (thread: ChatThread, request: string): ChatThread => ({
  ...thread,
  questions: thread.questions.filter((question) => question.request !== request),
});

/** One copy of the list and one map, however many events there are. */
export function applyEvents(before: ChatThread, events: readonly ChatEvent[]): ChatThread {
  const thread = { ...before };
  let items = [...before.items];
  let places = new Map(items.map(({ key }, place) => [key, place]));
  let isDelayed = items.some(isPassing);
  const at = (key: string) => items[places.get(key) ?? -1];
  const put = (item: ThreadItem) => {
    const place = places.get(item.key) ?? items.length;
    items[place] = item;
    places.set(item.key, place);
  };
  const say = (text: string, tone: NoticeItem['tone']) =>
    put({ kind: 'notice', key: `notice-${++thread.serial}`, text, tone });
  const end = () => {
    items = settle(items);
    Object.assign(thread, { busy: false, thinking: false, stopping: false, questions: [] });
  };

  for (const event of events) {
    if (isDelayed && endsDelay(event)) {
      items = items.filter((item) => !isPassing(item));
      places = new Map(items.map(({ key }, place) => [key, place]));
      isDelayed = false;
    }
    switch (event.kind) {
      case 'session':
        thread.live = true;
        break;
      case 'thinking':
        thread.busy = thread.thinking = true;
        break;
      case 'delta': {
        const key = `${event.message}:${event.index}`;
        const known = at(key);
        const text = (known?.kind === 'text' ? known.text : '') + event.text;
        put({ kind: 'text', key, text, streaming: true });
        thread.busy = true;
        thread.thinking = false;
        break;
      }
      case 'text':
        put({ kind: 'text', key: `${event.message}:${event.index}`, text: event.text, streaming: false });
        thread.thinking = false;
        break;
      case 'tool': {
        const { id: key, name, input } = event;
        put({ kind: 'tool', key, name, input, output: null, state: 'running' });
        // Whoever hears of a turn only now must be able to stop it.
        thread.busy = true;
        thread.thinking = false;
        break;
      }
      case 'result': {
        const { output, error, declined } = event;
        const step = at(event.id);
        if (step?.kind === 'tool') put({ ...step, output, state: declined ? 'declined' : error ? 'failed' : 'done' });
        break;
      }
      case 'user': {
        if (!event.text && !event.images) break;
        const images = Array<null>(event.images || 0).fill(null);
        put({ kind: 'user', key: `user-${++thread.serial}`, text: event.text, images });
        break;
      }
      case 'permission': {
        const { kind: _, ...question } = event;
        if (!thread.questions.some(({ request }) => request === question.request)) {
          thread.questions = [...thread.questions, question];
        }
        thread.busy = true;
        thread.thinking = false;
        break;
      }
      case 'withdrawn':
        thread.questions = thread.questions.filter(({ request }) => request !== event.request);
        break;
      case 'jobs':
        thread.jobs = event.jobs;
        break;
      case 'delay':
        put({ kind: 'notice', key: `notice-${++thread.serial}`, text: event.reason, tone: 'quiet', passing: true });
        isDelayed = true;
        break;
      case 'done': {
        const { stopping } = thread;
        end();
        const last = items.at(-1);
        // Claude Code says what is wrong, and then ends its turn with the same words.
        const isSaid = last?.kind === 'text' && last.text.trim() === event.error;
        if (event.stopped || stopping) say('Stopped', 'quiet');
        else if (event.error !== null && !isSaid) say(event.error, 'danger');
        if (event.error?.includes('/login')) say(SIGN_IN, 'danger');
        break;
      }
      case 'exit': {
        const { stopping } = thread;
        end();
        if (event.error !== null) say(event.error, 'danger');
        // It did not listen, and was ended instead.
        else if (stopping) say('Stopped', 'quiet');
        thread.live = false;
        thread.jobs = [];
        break;
      }
    }
  }
  return { ...thread, items };
}

/** What was said before, with nothing going on in it: a step without an end was cut off, and may have done nothing. */
export function threadFromHistory(events: readonly ChatEvent[]): ChatThread {
  const { items, serial } = applyEvents(EMPTY_THREAD, events);
  return { ...EMPTY_THREAD, items: settle(items), serial };
}

/**
 * Puts what was said before under what the page has heard meanwhile. Both may tell of the turn that runs: what is newer
 * takes the place of the same thing in the history.
 */
export function withHistory(thread: ChatThread, events: readonly ChatEvent[]): ChatThread {
  const told = threadFromHistory(events);
  const isComing = events.some((event) => event.kind === 'user' && event.coming);
  const items = [...told.items];
  const places = new Map(items.map(({ key }, place) => [key, place]));
  let { serial } = told;
  for (const item of thread.items) {
    const isNumbered = item.kind === 'user' || item.kind === 'notice';
    const key = isNumbered ? `${item.kind}-${++serial}` : item.key;
    items[places.get(key) ?? items.length] = { ...item, key };
  }
  return { ...thread, items, serial, busy: thread.busy || isComing };
}

/** What is drawn as one: steps that follow each other, or any other item alone. */
export type ThreadBlock =
  | { kind: 'tools'; key: string; tools: readonly ToolStep[] }
  | { kind: 'item'; key: string; item: Exclude<ThreadItem, ToolStep> };

/** Blocks of `before` in which nothing changed are given back as they are, and need no look from the page. */
export function threadBlocks(items: readonly ThreadItem[], before: readonly ThreadBlock[] = []): ThreadBlock[] {
  const blocks: ThreadBlock[] = [];
  let steps: ToolStep[] | null = null;
  for (const item of items) {
    if (item.kind === 'text' && item.text.trim() === '') continue;
    if (item.kind !== 'tool') {
      steps = null;
      blocks.push({ kind: 'item', key: item.key, item });
    } else if (steps) steps.push(item);
    else blocks.push({ kind: 'tools', key: `tools-${item.key}`, tools: (steps = [item]) });
  }
  return blocks.map((block, index) => {
    const known = before[index];
    return known && isSame(known, block) ? known : block;
  });
}

function isSame(one: ThreadBlock, other: ThreadBlock): boolean {
  if (one.kind === 'item' || other.kind === 'item') {
    return one.kind === 'item' && other.kind === 'item' && one.item === other.item;
  }
  return one.tools.length === other.tools.length && one.tools.every((step, index) => step === other.tools[index]);
}
