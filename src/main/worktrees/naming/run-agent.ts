import type { ChildProcess } from 'node:child_process';
import { spawnGuarded } from '../../../core/tasks/guarded.ts';
import type { Agent } from '../../../shared/agents.ts';
import { NoAnswer } from './agents.ts';

const LONGEST_OUTPUT = 1024 * 1024;
const KEPT_ERRORS = 2000;
/** Whoever ignores the polite signal has this long (ms) to live. */
const MERCY = 1_000;

export const STOPPED = 'Stopped.';

interface Question {
  program: string;
  args: string[];
  folder: string;
  prompt: string;
  /** How long (ms) the agent may think. */
  limit: number;
  stop: AbortSignal;
}

/** Runs an agent's program to its end, the prompt on its standard input, and answers what it printed. */
export function runAgent(agent: Agent, { program, args, folder, prompt, limit, stop }: Question): Promise<string> {
  return new Promise((resolve, reject) => {
    if (stop.aborted) return reject(new NoAnswer(STOPPED));
    const didNotStart = (error: Error) => fail(`${agent.name} did not start: ${error.message}`);
    let child: ChildProcess | null = null;
    let output = '';
    let errors = '';

    const settle = () => {
      clearTimeout(timer);
      stop.removeEventListener('abort', stopped);
    };
    const fail = (message: string) => {
      settle();
      reject(new NoAnswer(message));
    };
    const stopped = () => {
      if (child) end(child);
      fail(STOPPED);
    };
    const timer = setTimeout(() => {
      if (child) end(child);
      fail('Naming took too long.');
    }, limit);
    stop.addEventListener('abort', stopped);

    try {
      child = spawnGuarded(program, args, { cwd: folder, stdio: 'pipe' });
    } catch (error) {
      return didNotStart(error as Error);
    }
    child.on('error', didNotStart);
    child.stdout!.setEncoding('utf8').on('data', (chunk: string) => {
      if (output.length < LONGEST_OUTPUT) output += chunk;
    });
    child.stderr!.setEncoding('utf8').on('data', (chunk: string) => {
      errors = (errors + chunk).slice(-KEPT_ERRORS);
    });
    child.on('close', (code) => {
      settle();
      // Claude Code says what went wrong in its answer.
      if (code === 0 || (agent.id === 'claude' && output !== '')) return resolve(output);
      const last = errors.split('\n').findLast((line) => line.trim() !== '');
      fail(last?.trim() ?? `${agent.name} stopped without an answer.`);
    });
    // It may end without reading all of it.
    child.stdin!.on('error', () => {});
    child.stdin!.end(prompt);
  });
}

function end(child: ChildProcess): void {
  const signal = (name: NodeJS.Signals) => {
    try {
      if (child.pid) process.kill(-child.pid, name);
    } catch {
      // It has ended by itself.
    }
  };
  signal('SIGTERM');
  setTimeout(() => signal('SIGKILL'), MERCY).unref();
}
