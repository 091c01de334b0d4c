import { type ChildProcess, spawn } from 'node:child_process';

/**
 * Keeps the machine from falling asleep while nobody touches it. Another program holds it awake, and ends with us
 * however we end.
 */
export class KeepAwake {
  #child: ChildProcess | null = null;
  /** Why it could not be held: whoever goes on trying is told once. */
  #told = '';

  constructor(
    private who: string,
    private why: string,
  ) {}

  get held(): boolean {
    return this.#child !== null;
  }

  hold(on: boolean): void {
    if (on === this.held) return;
    if (!on) {
      // It ends when nobody holds its input any more.
      this.#child?.stdin?.end();
      this.#child = null;
      return;
    }
    const [program, ...args] = this.#command;
    const child = spawn(program!, args, { stdio: ['pipe', 'ignore', 'pipe'] });
    this.#child = child;
    let reason = '';
    child.stderr!.on('data', (text) => (reason += text));
    child.stdin!.on('error', () => {});
    const lost = (why: string) => {
      if (this.#child !== child) return;
      this.#child = null;
      if (why !== this.#told) console.warn(`The machine may fall asleep: ${why}`);
      this.#told = why;
    };
    child.on('error', (error) => lost(error.message));
    child.on('close', (code) => lost(reason.trim() || `${program} ended with ${code}.`));
  }

  get #command(): string[] {
    if (process.platform === 'darwin') return ['caffeinate', '-i', 'cat'];
    return ['systemd-inhibit', '--what=idle:sleep', `--who=${this.who}`, `--why=${this.why}`, 'cat'];
  }
}
