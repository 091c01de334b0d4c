import type { Outcome } from '../../shared/outcome.ts';
import { type Fields, fieldsOf, textIn } from '../agents/agent-files.ts';
import { AgentProcess } from './agent-process.ts';

/** How long (ms) it may take over a question about itself. */
const ANSWER_LIMIT = 10_000;
const NO_ANSWER = { ok: false, error: 'Claude Code did not answer.' } as const;
const STREAMING = ['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose'];

export type ClaudeAnswer = Outcome<{ response: Fields }>;

/** One run of Claude Code, which can be asked about itself, and changed, while it works. */
export class ClaudeProcess extends AgentProcess {
  #asked = new Map<string, (answer: ClaudeAnswer) => void>();
  /** All that it works in. */
  readonly folders: readonly string[];

  /** @param folders given to it beside the one in which it works */
  constructor(program: string, folder: string, args: string[], folders: string[], hear: (line: Fields) => void) {
    const extra = folders.flatMap((path) => ['--add-dir', path]);
    super(
      'Claude Code',
      program,
      [...STREAMING, ...args, ...extra],
      folder,
      (line) => this.#answer(line) || hear(line),
    );
    this.folders = [folder, ...folders];
    void this.ended.then(() => {
      for (const answer of this.#asked.values()) answer(NO_ANSWER);
    });
  }

  /** @param limit how long (ms) it may take */
  ask(request: object, limit = ANSWER_LIMIT): Promise<ClaudeAnswer> {
    const request_id = crypto.randomUUID();
    return new Promise((resolve) => {
      const answer = (answer: ClaudeAnswer) => {
        clearTimeout(late);
        this.#asked.delete(request_id);
        resolve(answer);
      };
      const late = setTimeout(() => answer(NO_ANSWER), limit);
      this.#asked.set(request_id, answer);
      if (!this.write({ type: 'control_request', request_id, request }))
        answer({ ok: false, error: 'Claude Code is not running.' });
    });
  }

  /** Whether a line answers a question of ours, also one that nobody waits for any more. */
  #answer({ type, response: line }: Fields): boolean {
    if (type !== 'control_response') return false;
    const { request_id, subtype, response, error } = fieldsOf(line) ?? {};
    this.#asked.get(String(request_id))?.(
      subtype === 'success'
        ? { ok: true, response: fieldsOf(response) ?? {} }
        : { ok: false, error: textIn(error) || 'It was refused.' },
    );
    return true;
  }
}
