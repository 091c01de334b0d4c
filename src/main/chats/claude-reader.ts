/** What Claude Code writes, on its standard output and in its transcripts, as the events of a chat. */
import { stripVTControlCharacters } from 'node:util';
import type { ChatEvent, ChatJob } from '../../shared/chats.ts';
import { isRecord } from '../../shared/is-record.ts';
import { type Fields, fieldsOf, parseFields, textIn } from '../agents/agent-files.ts';
import { cutInput, cutOutput } from './long-texts.ts';
import { writtenPlaces } from './written-places.ts';

/** What the agent's own machinery puts into a person's messages. */
const MACHINERY =
  /<(system-reminder|command-name|command-message|command-args|local-command-stdout|local-command-stderr|local-command-caveat)>[^]*?<\/\1>/g;

/** How it notes a command that somebody typed, and what the command answered without any model. */
const COMMAND = /<command-name>(\/[^<]*)<\/command-name>(?:[^]*<command-args>([^]*)<\/command-args>)?/;
/** A model that was chosen in our menu is noted as if the person had typed it: only what they sent has a turn of its own. */
const isChoice = ({ entrypoint, turnAttributionKey }: Fields, said: string): boolean =>
  entrypoint === 'sdk-cli' && turnAttributionKey === undefined && COMMAND.exec(said)?.[1] === '/model';
const ANSWER = /^\s*<local-command-(stdout|stderr)>([^]*)<\/local-command-\1>\s*$/;

/** A turn that was stopped is noted as if the person had said so. */
const STOP_NOTE = /^\[Request interrupted by user[^\]]*\]$/;
const STOPPED: ChatEvent = { kind: 'done', error: null, stopped: true };

/** Put by the agent itself where an answer would stand, after a turn that was cut off. */
const NO_ANSWER = 'No response requested.';

/** A connection that is back by then delays nobody. */
const HICCUPS = 2;

/** Why it has to ask its model again; anything else it calls unknown, above all that there is no network. */
const TROUBLES = new Map<unknown, string>([
  ['authentication_failed', 'Claude does not accept the account.'],
  ['rate_limit', 'Claude takes no more requests at the moment.'],
  ['overloaded', 'Claude has too much to do at the moment.'],
  ['server_error', 'Claude answers with an error of its own.'],
]);
const NO_ANSWER_YET = 'Claude cannot be reached at the moment.';

/** Reads one stream or one transcript, line by line. What it does not know gives no events. */
export class ClaudeReader {
  /** The message being streamed. */
  #message = '';
  /** How many blocks came of each message: each comes in a line of its own, without its number. */
  #blocks = new Map<string, number>();
  /** What each step runs: the agent's own words for what goes on in the background do not tell that. */
  #commands = new Map<unknown, string>();
  #tasks: Fields[] = [];
  #isTranscript = false;
  /** By task. */
  #running = new Map<unknown, string | undefined>();

  /** Of a transcript, which tells the end of a turn only where it was stopped. */
  readLines(text: string): ChatEvent[] {
    this.#isTranscript = true;
    return text.split('\n').flatMap((line) => this.read(parseFields(line)));
  }

  read(line: Fields | null): ChatEvent[] {
    // Subagents write into the same stream.
    if (!line || (line['parent_tool_use_id'] ?? null) !== null) return [];
    // After a long conversation a summary takes its place, for the agent alone.
    if (['isSidechain', 'isMeta', 'isCompactSummary'].some((mark) => line[mark] === true)) return [];
    const message = fieldsOf(line['message']) ?? {};
    switch (line['type']) {
      case 'system':
        return this.#readTasks(line) ?? readSystem(line);
      case 'stream_event':
        return this.#readStream(fieldsOf(line['event']) ?? {});
      case 'assistant':
        return this.#readAnswer(message);
      case 'user':
        if (isChoice(line, wordsOf(message['content']))) return [];
        // Its transcripts mark what ended in the background in another way than its output does.
        return (
          readResults(message['content'], line) ?? [
            ...readUser(
              message['content'],
              line['isSynthetic'] === true || line['promptSource'] === 'system',
              textIn(line['uuid']),
            ),
            ...(this.#isTranscript && STOP_NOTE.test(wordsOf(message['content'])) ? [STOPPED] : []),
          ]
        );
      case 'attachment': {
        // What a person sends while the agent is at work goes into the turn that runs.
        const { type, commandMode, prompt, source_uuid: id } = fieldsOf(line['attachment']) ?? {};
        return type === 'queued_command' && commandMode === 'prompt' ? readUser(prompt, false, textIn(id)) : [];
      }
      case 'control_request':
        return readQuestion(line);
      case 'control_cancel_request':
        return typeof line['request_id'] === 'string' ? [{ kind: 'withdrawn', request: line['request_id'] }] : [];
      case 'result':
        return [readEnd(line)];
      default:
        return [];
    }
  }

  #readTasks({ subtype, tasks, task_id: task, tool_use_id: step }: Fields): ChatEvent[] | null {
    if (subtype === 'background_tasks_changed' && Array.isArray(tasks)) this.#tasks = tasks.filter(isRecord);
    else if (subtype !== 'task_started') return null;
    else {
      this.#running.set(task, this.#commands.get(step));
      // What one waits for is a step like any other.
      if (!this.#tasks.some(({ task_id: id }) => id === task)) return [];
    }
    const jobs = this.#tasks.map(({ task_id: id, description }): ChatJob => {
      return { id: textIn(id) ?? '', name: this.#running.get(id) ?? (textIn(description) || 'A task') };
    });
    return [{ kind: 'jobs', jobs }];
  }

  #readStream(event: Fields): ChatEvent[] {
    if (event['type'] === 'message_start') {
      this.#message = textIn(fieldsOf(event['message'])?.['id']) ?? '';
      return [];
    }
    const index = event['index'];
    if (typeof index !== 'number') return [];
    if (event['type'] === 'content_block_start')
      return fieldsOf(event['content_block'])?.['type'] === 'thinking' ? [{ kind: 'thinking' }] : [];
    const delta = event['type'] === 'content_block_delta' ? fieldsOf(event['delta']) : null;
    const text = delta?.['type'] === 'text_delta' ? textIn(delta['text']) : null;
    return text && this.#message ? [{ kind: 'delta', message: this.#message, index, text }] : [];
  }

  #readAnswer({ id: message, model, content }: Fields): ChatEvent[] {
    if (typeof message !== 'string' || !Array.isArray(content)) return [];
    if (model === '<synthetic>' && textIn(fieldsOf(content[0])?.['text']) === NO_ANSWER) return [];
    return content.flatMap((part): ChatEvent[] => {
      const index = this.#blocks.get(message) ?? 0;
      this.#blocks.set(message, index + 1);
      const { type, text, id, name, input } = fieldsOf(part) ?? {};
      if (type === 'text' && typeof text === 'string' && text.trim()) return [{ kind: 'text', message, index, text }];
      if (type !== 'tool_use' || typeof id !== 'string' || typeof name !== 'string') return [];
      const command = textIn(fieldsOf(input)?.['command']);
      if (command) this.#commands.set(id, command);
      return [{ kind: 'tool', id, name, input: shortened(input) }];
    });
  }
}

/** It tells its mode when a turn begins, and whenever that changes: with a plan that is agreed to, for one. */
function readSystem(line: Fields): ChatEvent[] {
  const { subtype, session_id: session, model, permissionMode, content, uuid } = line;
  if (subtype === 'local_command') return answerIn(textIn(content), textIn(uuid));
  if (subtype === 'api_retry') return readRetry(line);
  const mode = textIn(permissionMode);
  const isTold = subtype === 'init' || (subtype === 'status' && mode !== null);
  return isTold && typeof session === 'string' ? [{ kind: 'session', session, model: textIn(model), mode }] : [];
}

function readRetry({ attempt, error }: Fields): ChatEvent[] {
  if (typeof attempt !== 'number' || attempt <= HICCUPS) return [];
  const reason = TROUBLES.get(error) ?? NO_ANSWER_YET;
  return [{ kind: 'delay', reason: `${reason} Claude Code goes on trying for some minutes.` }];
}

/** Null where a person speaks. */
function readResults(content: unknown, line: Fields): ChatEvent[] | null {
  const results = (Array.isArray(content) ? content.filter(isRecord) : []).filter(({ type }) => type === 'tool_result');
  if (results.length === 0) return null;
  return results.flatMap(({ tool_use_id: id, content: output, is_error: error }): ChatEvent[] => {
    if (typeof id !== 'string') return [];
    const { decision, kind } = leaveFor(id, line);
    // Nobody has said no to it, nor did it fail: its turn was stopped, or its agent ended, and it with that.
    if (kind === 'interrupted' || (kind === 'user-rejected' && decision !== 'reject')) return [];
    const declined = decision === 'reject' && { declined: true };
    return [{ kind: 'result', id, output: resultText(output), error: error === true, ...declined }];
  });
}

/** Whether a step had leave, whatever words came with it. The output notes it for each step, a transcript for the line. */
function leaveFor(step: string, line: Fields): { decision: unknown; kind: unknown } {
  const notes = Array.isArray(line['tool_result_meta']) ? line['tool_result_meta'] : [];
  const note = notes.filter(isRecord).find(({ id }) => id === step);
  const given = fieldsOf(note?.['permission_decision'] ?? line['permissionDecision']);
  return { decision: given?.['decision'], kind: note?.['non_execution_kind'] ?? line['toolDenialKind'] };
}

const blocksIn = (content: unknown): Fields[] =>
  Array.isArray(content) ? content.map((block) => fieldsOf(block) ?? {}) : [];

const wordsOf = (content: unknown): string =>
  textIn(content) ??
  blocksIn(content)
    .flatMap((block) => textOfBlock(block) ?? [])
    .join('\n');

/** @param isNote the agent says it to itself: a skill's text, or a summary */
function readUser(content: unknown, isNote: boolean, id: string | null): ChatEvent[] {
  if (isNote) return [];
  const said = wordsOf(content);
  if (ANSWER.test(said)) return answerIn(said, id);
  const text = said.replace(MACHINERY, '').trim().replace(STOP_NOTE, '') || commandIn(said);
  const images = blocksIn(content).filter(({ type }) => type === 'image').length;
  return text || images || id ? [{ kind: 'user', text, images, ...(id && { id }) }] : [];
}

function commandIn(said: string): string {
  const [, name = '', given = ''] = COMMAND.exec(said) ?? [];
  return `${name} ${given}`.trim();
}

function answerIn(said: string | null, message: string | null): ChatEvent[] {
  const text = stripVTControlCharacters(ANSWER.exec(said ?? '')?.[2] ?? '').trim();
  return text && message ? [{ kind: 'text', message, index: 0, text }] : [];
}

function readQuestion({ request_id: request, request: asked }: Fields): ChatEvent[] {
  const { subtype, tool_name: tool, input, description, permission_suggestions: offers } = fieldsOf(asked) ?? {};
  if (subtype !== 'can_use_tool' || typeof tool !== 'string' || typeof request !== 'string') return [];
  const acceptEdits = (Array.isArray(offers) ? offers : []).some((offer) => {
    const { type, mode } = fieldsOf(offer) ?? {};
    return type === 'setMode' && mode === 'acceptEdits';
  });
  // Nobody agrees to what is cut short.
  const whole = fieldsOf(input) ?? {};
  const places = writtenPlaces([whole['file_path'], whole['notebook_path']]);
  return [{ kind: 'permission', request, tool, input: whole, description: textIn(description), acceptEdits, places }];
}

function readEnd(line: Fields): ChatEvent {
  const stopped = line['subtype'] === 'error_during_execution';
  return { kind: 'done', error: line['is_error'] === true && !stopped ? failure(line) : null, stopped };
}

function failure({ result, errors }: Fields): string {
  const said = textIn(result)?.trim();
  if (said) return said;
  const reasons = Array.isArray(errors) ? errors : [];
  const isMeant = (reason: unknown) => typeof reason === 'string' && !reason.startsWith('[ede_diagnostic]');
  return reasons.find(isMeant) ?? 'The turn ended with an error.';
}

const textOfBlock = ({ type, text }: Fields): string | null => (type === 'text' ? textIn(text) : null);

function resultText(content: unknown): string {
  const parts = Array.isArray(content) ? content.map((block) => fieldsOf(block) ?? {}) : [];
  const pieces = parts.map((block) => (block['type'] === 'image' ? '[image]' : textOfBlock(block)));
  return cutOutput(textIn(content) ?? pieces.filter(Boolean).join('\n'));
}

/** For the page to show: a file that is being written can be long. */
function shortened(input: unknown): Fields {
  const short = ([name, value]: [string, unknown]) => [name, typeof value === 'string' ? cutInput(value) : value];
  return Object.fromEntries(Object.entries(fieldsOf(input) ?? {}).map(short));
}
