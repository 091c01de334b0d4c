/** What Codex tells of a conversation, as it goes on and as it was, in the events of a chat. */
import type { ChatEvent } from '../../shared/chats.ts';
import { type Fields, fieldsOf, textIn } from '../agents/agent-files.ts';
import { cutOutput } from './long-texts.ts';

const TITLE_LENGTH = 80;
const LONGEST_HISTORY = 6_000_000;

/** A server's tool that somebody said no to has failed, as Codex sees it: these are its own words for that. */
const NO_TO_SERVER = 'user rejected MCP tool call';

/** It waits for as long as it takes. Other troubles it gives up within a second, and says why. */
const NO_NETWORK = /waiting for network/;

const wordsIn = (value: unknown): string => textIn(value) ?? '';
const recordsIn = (value: unknown): Fields[] =>
  (Array.isArray(value) ? value : []).map((entry) => fieldsOf(entry) ?? {});

export function readNotification(method: string, params: Fields): ChatEvent[] {
  const item = fieldsOf(params['item']) ?? {};
  switch (method) {
    case 'item/started':
      return readStarted(item);
    case 'item/completed':
      // The page shows already what it sent.
      return item['type'] === 'userMessage' ? [] : readCompleted(item);
    case 'item/agentMessage/delta': {
      const { itemId: message, delta: text } = params;
      return typeof message === 'string' && typeof text === 'string' && text !== ''
        ? [{ kind: 'delta', message, index: 0, text }]
        : [];
    }
    case 'turn/completed': {
      const { status, error } = fieldsOf(params['turn']) ?? {};
      const reason = textIn(fieldsOf(error)?.['message']) || 'The turn failed.';
      return [{ kind: 'done', error: status === 'failed' ? reason : null, stopped: status === 'interrupted' }];
    }
    case 'error':
      return NO_NETWORK.test(wordsIn(fieldsOf(params['error'])?.['message']))
        ? [{ kind: 'delay', reason: 'Codex has no network. It goes on as soon as there is one.' }]
        : [];
    case 'thread/name/updated': {
      const title = wordsIn(params['threadName']).trim();
      return title ? [{ kind: 'title', title }] : [];
    }
    default:
      return [];
  }
}

/** Codex calls a command failed that ended with its turn. One that fails by itself has a code of its own. */
const wasCutOff = ({ type, exitCode }: Fields): boolean => type === 'commandExecution' && exitCode === -1;

/** A conversation from its first message; of a very long one the end. */
export function readThread(thread: Fields): ChatEvent[] {
  const title = titleOf(thread);
  const turns = recordsIn(thread['turns']).map(({ items, status }): ChatEvent[] => [
    ...recordsIn(items).flatMap((item) => [
      ...readStarted(item),
      ...(status === 'interrupted' && wasCutOff(item) ? [] : readCompleted(item)),
    ]),
    { kind: 'done', error: null, stopped: status === 'interrupted' },
  ]);
  let length = 0;
  const tooLong = turns.findLastIndex((turn) => (length += JSON.stringify(turn).length) > LONGEST_HISTORY);
  const shown = turns.slice(Math.min(tooLong + 1, turns.length - 1)).flat();
  return title === null ? shown : [{ kind: 'title', title }, ...shown];
}

/** Its name, else how it began; null without either. */
export const titleOf = ({ name, preview }: Fields): string | null =>
  (textIn(name) ?? wordsIn(preview)).trim().split('\n', 1)[0]!.slice(0, TITLE_LENGTH) || null;

/** One of the files that a step changes, in the words that both agents share. */
export interface FileChange {
  tool: 'Write' | 'Edit' | 'Delete';
  input: Fields;
}

export const changesIn = ({ changes }: Fields): FileChange[] =>
  recordsIn(changes).map(({ path, kind, diff }) => {
    const file_path = wordsIn(path);
    const { type, move_path } = fieldsOf(kind) ?? {};
    // Of a file that comes or goes it is the text.
    if (type === 'add') return { tool: 'Write', input: { file_path, content: wordsIn(diff) } };
    if (type === 'delete') return { tool: 'Delete', input: { file_path, content: wordsIn(diff) } };
    return { tool: 'Edit', input: { file_path, diff: wordsIn(diff), ...(textIn(move_path) && { move_path }) } };
  });

export const toolOfServer = (server: unknown, tool: unknown): string =>
  `mcp__${textIn(server) ?? 'mcp'}__${textIn(tool) ?? 'tool'}`;

function readStarted(item: Fields): ChatEvent[] {
  const { id, type } = item;
  if (typeof id !== 'string') return [];
  switch (type) {
    case 'reasoning':
      return [{ kind: 'thinking' }];
    case 'commandExecution':
      return [{ kind: 'tool', id, name: 'Bash', input: { command: wordsIn(item['command']) } }];
    case 'fileChange':
      return changesIn(item).map(({ tool, input }, at) => ({
        ...{ kind: 'tool', id: `${id}#${at}`, name: tool },
        input: Object.fromEntries(Object.entries(input).map(([name, text]) => [name, cutOutput(wordsIn(text))])),
      }));
    case 'mcpToolCall': {
      const name = toolOfServer(item['server'], item['tool']);
      return [{ kind: 'tool', id, name, input: fieldsOf(item['arguments']) ?? {} }];
    }
    case 'webSearch':
      return [{ kind: 'tool', id, name: 'WebSearch', input: { query: wordsIn(item['query']) } }];
    default:
      return [];
  }
}

function readCompleted(item: Fields): ChatEvent[] {
  const { id, type, status } = item;
  if (typeof id !== 'string') return [];
  const declined = status === 'declined' && { declined: true };
  const hasFailed = status === 'failed' || status === 'declined';
  switch (type) {
    case 'agentMessage': {
      const text = wordsIn(item['text']);
      return text.trim() ? [{ kind: 'text', message: id, index: 0, text }] : [];
    }
    case 'userMessage': {
      const parts = recordsIn(item['content']);
      const text = textsOf(parts).trim();
      const images = parts.filter((part) => part['type'] === 'image' || part['type'] === 'localImage').length;
      const sentAs = textIn(item['clientId']);
      return text || images ? [{ kind: 'user', text, images, ...(sentAs && { id: sentAs }) }] : [];
    }
    case 'commandExecution': {
      const { aggregatedOutput, exitCode } = item;
      const error = hasFailed || (typeof exitCode === 'number' && exitCode !== 0);
      return [{ kind: 'result', id, output: cutOutput(wordsIn(aggregatedOutput)), error, ...declined }];
    }
    case 'fileChange':
      return changesIn(item).map((_, at) => {
        return { kind: 'result', id: `${id}#${at}`, output: '', error: hasFailed, ...declined };
      });
    case 'mcpToolCall': {
      const reason = textIn(fieldsOf(item['error'])?.['message']);
      const output = reason ?? textsOf(recordsIn(fieldsOf(item['result'])?.['content']));
      const isRefused = reason === NO_TO_SERVER && { declined: true };
      return [{ kind: 'result', id, output: cutOutput(output), error: hasFailed || reason !== null, ...isRefused }];
    }
    case 'webSearch':
      return [{ kind: 'result', id, output: '', error: false }];
    default:
      return [];
  }
}

const textsOf = (parts: Fields[]): string => parts.flatMap(({ text }) => textIn(text) ?? []).join('\n');
