import { readAgentScreen } from '../../shared/agent-screen.ts';
import { noScreen, type FromTerminalHost, type TerminalColors, type ToTerminalHost } from '../../shared/terminals.ts';
import type { Line } from '../../shared/wire.ts';
import { Mirror, type MirrorCallbacks, type ScreenMirror } from './mirror.ts';
import { PageView } from './page-view.ts';
import type { HostToMain, MainToHost } from './protocol.ts';
import { type Launch, type PseudoTerminal, startPseudoTerminal } from './pseudo-terminal.ts';
import { FIRST_SIZE, TerminalService, type Output } from './terminal-service.ts';

/** How long the page may wait to hear how much the shells printed that it does not show. */
const QUIET_MS = 250;

type MakeMirror = (id: string, cols: number, rows: number, callbacks: MirrorCallbacks) => ScreenMirror;
type Brake = 'window' | 'mirror';
type Shell = {
  mirror: ScreenMirror;
  view: PageView;
  /** Who cannot keep up; the shell is read while nobody brakes. */
  brakes: Set<Brake>;
};

/**
 * The heart of the terminal host: shells, their mirrors, and the page that shows some of them. A page that
 * starts to show a shell gets its screen, then exactly the output that came after.
 */
export class ServedTerminals {
  #service: TerminalService;
  #shells = new Map<string, Shell>();
  #window: Line | null = null;
  /** What shells printed that no page shows, in characters, since the page last heard of it. */
  #quiet = new Map<string, number>();
  #quietTimer: NodeJS.Timeout | null = null;
  /** The codes of shells that have ended. */
  #ended = new Map<string, number>();
  #colors: TerminalColors | null = null;
  /** Printed since the last question whether an agent works. */
  #spoke = new Set<string>();

  constructor(
    private tellMain: (message: HostToMain) => void,
    life = 1,
    private makeMirror: MakeMirror = (_, cols, rows, callbacks) => new Mirror(cols, rows, callbacks),
  ) {
    this.#service = new TerminalService(
      (batch) => this.#deliver(batch),
      (id, code) => void this.#exited(id, code),
      // An id is never used twice while the main process runs.
      life > 1 ? `term-${life}.` : 'term-',
      (launch) => this.#start(launch),
    );
  }

  #start(launch: Launch): PseudoTerminal {
    const exit = (code: number) => {
      this.tellMain({ kind: 'process', pid: shell.pid, runs: false });
      launch.exit(code);
    };
    const shell = startPseudoTerminal({ ...launch, exit });
    this.tellMain({ kind: 'process', pid: shell.pid, runs: true });
    return shell;
  }

  async receive(message: MainToHost): Promise<void> {
    switch (message.kind) {
      case 'create':
        this.#create(message);
        break;
      case 'activity': {
        const result = await this.#service.activity(message.surely).catch(() => []);
        this.tellMain({ kind: 'activity', seq: message.seq, result });
        break;
      }
      case 'working': {
        const result = await this.#working(Array.isArray(message.ids) ? message.ids : []).catch(() => false);
        this.tellMain({ kind: 'working', seq: message.seq, result });
        break;
      }
      case 'end':
        await this.#service.end(message.ids).catch(() => {});
        this.tellMain({ kind: 'ended', seq: message.seq });
        break;
      case 'kill':
        this.#service.kill(message.id);
        this.#forget(message.id);
        break;
      case 'dispose':
        await this.dispose();
        this.tellMain({ kind: 'ended', seq: message.seq });
    }
  }

  /** Ends every shell, and settles when that is done. */
  dispose(): Promise<void> {
    const ended = this.#service.disposeAll();
    for (const id of [...this.#shells.keys()]) this.#forget(id);
    return ended;
  }

  /** The page's new line takes the place of its old one; it attaches its shells again. */
  connect(line: Line): void {
    this.#window?.close();
    this.#releaseWindow();
    this.#window = line;
    line.receive = (message) => this.#fromWindow(message as ToTerminalHost);
    line.closed = () => {
      if (this.#window !== line) return;
      this.#window = null;
      this.#releaseWindow();
    };
  }

  #create({ seq, cwd, title }: { seq: number; cwd: string; title?: string }): void {
    const result = this.#service.create(cwd, title);
    if (result.ok) {
      const { id } = result.session;
      const mirror = this.makeMirror(id, FIRST_SIZE.cols, FIRST_SIZE.rows, {
        reply: (text) => this.#service.write(id, text),
        flow: (flowing) => this.#brake(id, 'mirror', !flowing),
      });
      const view = new PageView(
        id,
        mirror,
        (message) => this.#tellWindow(message),
        (on) => this.#brake(id, 'window', on),
      );
      this.#shells.set(id, { mirror, view, brakes: new Set() });
      if (this.#colors) mirror.colors(this.#colors);
    }
    this.tellMain({ kind: 'created', seq, result });
  }

  #deliver(batch: Output[]): void {
    const live: Output[] = [];
    for (const output of batch) {
      const shell = this.#shells.get(output.id);
      if (!shell) continue;
      // Who answers a query in it is settled first.
      const way = shell.view.take(output.data);
      shell.mirror.write(output.data);
      this.#spoke.add(output.id);
      if (way === 'send') live.push(output);
      if (way === 'count') this.#quiet.set(output.id, (this.#quiet.get(output.id) ?? 0) + output.data.length);
    }
    if (live.length) this.#tellOutput(live);
    else if (this.#quiet.size) this.#quietTimer ??= setTimeout(() => this.#tellOutput([]), QUIET_MS);
  }

  #tellOutput(batch: Output[]): void {
    clearTimeout(this.#quietTimer ?? undefined);
    this.#quietTimer = null;
    this.#tellWindow({ kind: 'data', batch, quiet: [...this.#quiet] });
    this.#quiet.clear();
  }

  async #exited(id: string, code: number): Promise<void> {
    await this.#shells.get(id)?.view.finish();
    this.#forget(id);
    this.#ended.set(id, code);
    this.#tellWindow({ kind: 'exit', id, code });
    this.tellMain({ kind: 'exit', id, code });
  }

  #fromWindow(message: ToTerminalHost): void {
    if (message.kind === 'colors') {
      this.#colors = message.colors;
      for (const { mirror } of this.#shells.values()) mirror.colors(message.colors);
      return;
    }
    const { id } = message;
    switch (message.kind) {
      case 'write':
        this.#service.write(id, message.data);
        break;
      case 'writeToReader': {
        const isShell = this.#service.isAtPrompt(id);
        this.#service.write(id, isShell ? message.shell : message.program);
        this.#tellWindow({ kind: 'reader', token: message.token, isShell });
        break;
      }
      case 'resize':
        this.#service.resize(id, message.cols, message.rows);
        this.#shells.get(id)?.mirror.resize(message.cols, message.rows);
        break;
      case 'parsed':
        this.#shells.get(id)?.view.parsed(message.characters, message.reading);
        break;
      case 'clear':
        this.#shells.get(id)?.mirror.clear();
        break;
      case 'attach':
        this.#attach(id);
        break;
      case 'detach':
        this.#shells.get(id)?.view.detach();
        break;
      case 'screen':
        void this.#tellScreen(id, message.token);
    }
  }

  #attach(id: string): void {
    const view = this.#shells.get(id)?.view;
    // The page may have heard of its end before it knew the shell, or while it was loading.
    if (view) view.attach();
    else this.#tellWindow({ kind: 'exit', id, code: this.#ended.get(id) ?? -1 });
  }

  #releaseWindow(): void {
    for (const { view } of this.#shells.values()) view.detach();
  }

  async #tellScreen(id: string, token: number): Promise<void> {
    const screen = (await this.#shells.get(id)?.mirror.screen()) ?? noScreen();
    this.#tellWindow({ kind: 'screen', token, screen });
  }

  #brake(id: string, brake: Brake, on: boolean): void {
    const brakes = this.#shells.get(id)?.brakes;
    if (!brakes) return;
    const flowed = !brakes.size;
    if (on) brakes.add(brake);
    else brakes.delete(brake);
    const flows = !brakes.size;
    if (flows !== flowed) this.#service.flow(id, flows);
  }

  /** Whether an agent in one of these shells printed since the last question and says that it is busy. */
  async #working(ids: string[]): Promise<boolean> {
    const recent = ids.filter((id) => this.#spoke.has(id));
    this.#spoke.clear();
    if (!recent.length) return false;
    for (const { id, agent } of await this.#service.activity()) {
      if (!agent || !recent.includes(id)) continue;
      const screen = await this.#shells.get(id)?.mirror.screen();
      if (screen?.lines.length && readAgentScreen(screen.cols, screen.lines, screen.title).working) return true;
    }
    return false;
  }

  #forget(id: string): void {
    this.#shells.get(id)?.view.detach();
    this.#shells.get(id)?.mirror.dispose();
    this.#shells.delete(id);
    this.#spoke.delete(id);
    this.#quiet.delete(id);
  }

  #tellWindow(message: FromTerminalHost): void {
    this.#window?.post(message);
  }
}
