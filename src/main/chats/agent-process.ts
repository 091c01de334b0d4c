import type { ChildProcess, ChildProcessWithoutNullStreams } from 'node:child_process';
import { spawnGuarded } from '../../core/tasks/guarded.ts';
import { reasonIn } from '../../shared/last-words.ts';
import { Lines } from '../../shared/mcp/protocol.ts';
import { type Fields, parseFields } from '../agents/agent-files.ts';

const KEPT_ERRORS = 2_000;
/** Whoever ignores the polite signal has this long (ms) to live. */
const PATIENCE = 4_000;
/** How long (ms) helpers that an agent left behind may hold its output open. */
const HELPERS_LIMIT = 500;

/** One run of an agent that reads and writes lines of JSON. */
export class AgentProcess {
  /** Settles when it has ended and all it wrote has been heard: with the reason, where nobody asked for its end. */
  readonly ended: Promise<string | null>;
  #child: ChildProcess;
  #errors = '';
  #stopping = false;

  constructor(
    /** What its users call it. */
    private name: string,
    program: string,
    args: string[],
    folder: string,
    hear: (line: Fields) => void,
  ) {
    const child = spawnGuarded<ChildProcessWithoutNullStreams>(program, args, { cwd: folder, stdio: 'pipe' });
    this.#child = child;
    const lines = new Lines();
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      for (const line of lines.take(text).map(parseFields)) if (line) hear(line);
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.#errors = (this.#errors + text).slice(-KEPT_ERRORS);
    });
    // It may end before it has read everything.
    child.stdin.on('error', () => {});
    this.ended = new Promise((resolve) => {
      const end = (reason: string | null) => resolve(this.#stopping ? null : reason);
      child.on('error', (error) => end(`${name} could not run: ${error.message}`));
      child.on('exit', () => {
        this.#signal('SIGTERM');
        const late = setTimeout(() => {
          this.#signal('SIGKILL');
          child.stdout.destroy();
          child.stderr.destroy();
        }, HELPERS_LIMIT);
        child.on('close', () => clearTimeout(late));
      });
      child.on('close', (code) => end(code === 0 ? null : this.#reason(code)));
    });
  }

  get takesLines(): boolean {
    return this.#child.stdin?.writable === true;
  }

  /** False: it takes no lines any more. */
  write(line: object): boolean {
    return this.takesLines && (this.#child.stdin!.write(`${JSON.stringify(line)}\n`), true);
  }

  async stop(): Promise<void> {
    if (!this.#stopping) {
      this.#stopping = true;
      this.#child.stdin?.end();
      this.#signal('SIGTERM');
      const force = setTimeout(() => this.#signal('SIGKILL'), PATIENCE);
      void this.ended.then(() => clearTimeout(force));
    }
    await this.ended;
  }

  get isStopping(): boolean {
    return this.#stopping;
  }

  #reason(code: number | null): string {
    return reasonIn(this.#errors) || `${this.name} stopped (${code ?? 'killed'}).`;
  }

  #signal(name: NodeJS.Signals): void {
    try {
      if (this.#child.pid) process.kill(-this.#child.pid, name);
    } catch {
      // Nobody is left.
    }
  }
}
