import { expect, test } from 'vitest';
import { ClaudeReader } from './claude-reader.ts';

const stream = (event: object) => ({ type: 'stream_event', event });
const delta = (text: string) => stream({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } });
const answer = (...content: object[]) => ({ type: 'assistant', message: { id: 'm', content } });
const user = (content: unknown) => ({ type: 'user', message: { content } });
const text = (text: string) => ({ type: 'text', text });
const queued = (commandMode: string, prompt: unknown) => ({
  type: 'attachment',
  attachment: { type: 'queued_command', commandMode, prompt, source_uuid: 'q' },
});

test.each<[what: string, lines: object[], events: object[]]>([
  [
    'pieces count from the start of their message',
    [delta('lost'), stream({ type: 'message_start', message: { id: 'm' } }), delta('kept')],
    [{ kind: 'delta', message: 'm', index: 0, text: 'kept' }],
  ],
  [
    'blocks are numbered as they come, also those that show nothing',
    [answer({ type: 'thinking' }), answer(text(' ')), answer(text('a'), text('b'))],
    [2, 3].map((index) => ({ kind: 'text', message: 'm', index, text: 'ab'[index - 2] })),
  ],
  [
    'what subagents and the machinery say is not part of the conversation',
    [
      { ...answer(text('a')), parent_tool_use_id: 't' },
      { ...user('a'), isMeta: true },
      { ...user('a'), isSidechain: true },
      { ...user('What was said so far'), isCompactSummary: true },
      { ...user([text('Base directory for this skill: /a')]), isSynthetic: true },
      { ...user('<task-notification>stopped</task-notification>'), promptSource: 'system' },
      { ...user([{ type: 'tool_result', tool_use_id: 't', content: 'b' }]), isSynthetic: true },
      { type: 'assistant', message: { id: 'm', model: '<synthetic>', content: [text('No response requested.')] } },
    ],
    [{ kind: 'result', id: 't', output: 'b', error: false }],
  ],
  [
    'an answer that was cut off does not read as a whole one',
    [answer(text('First')), user([text('[Request interrupted by user]')])],
    [
      { kind: 'text', message: 'm', index: 0, text: 'First' },
      { kind: 'done', error: null, stopped: true },
    ],
  ],
  [
    'what a person sent, without what was put into it',
    [
      user([text('<system-reminder>a\nb</system-reminder>'), { type: 'image' }]),
      user(' <command-name>x</command-name> Hi'),
      queued('prompt', [text('While you are at it')]),
      queued('task-notification', '<task-notification>done</task-notification>'),
    ],
    [
      { kind: 'user', text: '', images: 1 },
      { kind: 'user', text: 'Hi', images: 0 },
      { kind: 'user', text: 'While you are at it', images: 0, id: 'q' },
    ],
  ],
  [
    'a command that somebody typed, and its answer',
    [
      user(
        '<command-name>/clear</command-name>\n <command-message>clear</command-message>\n <command-args></command-args>',
      ),
      { type: 'system', subtype: 'local_command', uuid: 'a', content: '<local-command-stdout></local-command-stdout>' },
      user(
        '<command-message>ship</command-message>\n<command-name>/ship</command-name>\n<command-args>a\nb</command-args>',
      ),
      { ...user('<local-command-stdout>\x1b[1mDone\x1b[22m </local-command-stdout>'), uuid: 'b' },
    ],
    [
      { kind: 'user', text: '/clear', images: 0 },
      { kind: 'user', text: '/ship a\nb', images: 0 },
      { kind: 'text', message: 'b', index: 0, text: 'Done' },
    ],
  ],
  [
    'a model that was chosen in the menu, which nobody typed',
    [
      { ...user('<command-name>/model</command-name><command-args>opus</command-args>'), entrypoint: 'sdk-cli' },
      { ...user('<local-command-stdout>Set model to opus</local-command-stdout>'), uuid: 'a' },
      {
        ...user('<command-name>/model</command-name><command-args>none</command-args>'),
        entrypoint: 'sdk-cli',
        turnAttributionKey: 'b',
      },
      { ...user('<command-name>/model</command-name>'), entrypoint: 'cli' },
    ],
    [
      { kind: 'text', message: 'a', index: 0, text: 'Set model to opus' },
      { kind: 'user', text: '/model none', images: 0 },
      { kind: 'user', text: '/model', images: 0 },
    ],
  ],
  [
    'results of tools',
    [
      user([
        { type: 'tool_result', tool_use_id: 't', is_error: true, content: [text('a'), { type: 'image' }] },
        text('b'),
      ]),
    ],
    [{ kind: 'result', id: 't', output: 'a\n[image]', error: true }],
  ],
  [
    'what somebody said no to, live and in a transcript, and what was stopped in the middle',
    [
      {
        ...user(['a', 'b', 'c'].map((id) => ({ type: 'tool_result', tool_use_id: id, is_error: true, content: id }))),
        tool_result_meta: [
          { id: 'a', non_execution_kind: 'permission-rule', permission_decision: { decision: 'reject' } },
          { id: 'b', permission_decision: { decision: 'accept' } },
          { id: 'c', non_execution_kind: 'user-rejected' },
        ],
      },
      {
        ...user([{ type: 'tool_result', tool_use_id: 'd', is_error: true, content: 'd' }]),
        toolDenialKind: 'permission-rule',
        permissionDecision: { decision: 'reject' },
      },
      {
        ...user([{ type: 'tool_result', tool_use_id: 'e', is_error: true, content: 'e' }]),
        toolDenialKind: 'user-rejected',
      },
      {
        ...user([{ type: 'tool_result', tool_use_id: 'f', is_error: true, content: 'f' }]),
        toolDenialKind: 'interrupted',
      },
    ],
    [
      { kind: 'result', id: 'a', output: 'a', error: true, declined: true },
      { kind: 'result', id: 'b', output: 'b', error: true },
      { kind: 'result', id: 'd', output: 'd', error: true, declined: true },
    ],
  ],
  [
    'why it does not get on, unless that is over at once',
    [1, 2, 3].map((attempt) => ({ type: 'system', subtype: 'api_retry', attempt, error: 'unknown' })),
    [{ kind: 'delay', reason: expect.stringMatching(/^Claude cannot be reached/) }],
  ],
  [
    'why a turn ended',
    [
      { type: 'result', subtype: 'error_during_execution', is_error: true },
      { type: 'result', is_error: true, errors: ['[ede_diagnostic] x', 'No credit'] },
      { type: 'result', is_error: true, result: ' ' },
    ],
    [
      { kind: 'done', error: null, stopped: true },
      { kind: 'done', error: 'No credit', stopped: false },
      { kind: 'done', error: 'The turn ended with an error.', stopped: false },
    ],
  ],
])('%s', (_, lines, events) => {
  const transcript = ['"cut": "off"}', '', 'not JSON', ...lines.map((line) => JSON.stringify(line))].join('\n');
  expect(new ClaudeReader().readLines(transcript)).toEqual(events);
});
