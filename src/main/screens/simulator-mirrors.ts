import { randomUUID } from 'node:crypto';
import type { TouchPhase } from '../../shared/devices.ts';
import type { StreamedTarget } from '../devices/device-targets.ts';
import { TEXT_LIMIT } from './android-input.ts';
import type { Tell } from './android-mirror.ts';
import { type HelperTimes, SimulatorHelper } from './simulator-helper.ts';

const TIMES: HelperTimes = { idle: 600_000, resume: 3_000 };

/** A button of the device, or the number of a key as keyboards send it. */
const KEYS: Record<string, string | number> = {
  home: 'home',
  recents: 'switcher',
  power: 'lock',
  wake: 'lock',
  'volume-up': 128,
  'volume-down': 129,
  enter: 40,
  escape: 41,
  delete: 42,
  tab: 43,
  right: 79,
  left: 80,
  down: 81,
  up: 82,
};

/** The screens of simulators and cabled iPhones that pages look at, each through a program that all of its pages share. */
export class SimulatorMirrors {
  #mirrors = new Map<string, { owner: number; helper: SimulatorHelper; tell: Tell }>();
  /** By program, Xcode and device. */
  #helpers = new Map<string, SimulatorHelper>();

  constructor(private times = TIMES) {}

  start(target: StreamedTarget, owner: number, tellOf: (mirrorId: string) => Tell): string {
    const key = [target.helper, target.physical ? 'iphone' : target.developerDir, target.udid].join('\n');
    const helper =
      this.#helpers.get(key) ??
      new SimulatorHelper(target, this.times, () => {
        if (this.#helpers.get(key) === helper) this.#helpers.delete(key);
      });
    this.#helpers.set(key, helper);
    const id = randomUUID();
    const tell = tellOf(id);
    this.#mirrors.set(id, { owner, helper, tell });
    helper.attach(tell);
    return id;
  }

  has(id: string): boolean {
    return this.#mirrors.has(id);
  }

  stop(id: string): void {
    const mirror = this.#mirrors.get(id);
    this.#mirrors.delete(id);
    mirror?.helper.detach(mirror.tell);
  }

  releaseOwnedBy(owner: number): void {
    for (const [id, mirror] of this.#mirrors) if (mirror.owner === owner) this.stop(id);
  }

  stopAll(): void {
    for (const id of [...this.#mirrors.keys()]) this.stop(id);
    for (const helper of [...this.#helpers.values()]) helper.close();
  }

  refresh(id: string): void {
    this.#send(id, { t: 'keyframe' });
  }

  touch(id: string, x: number, y: number, phase: TouchPhase): void {
    this.#send(id, { t: 'touch', phase, x, y });
  }

  scroll(id: string, x: number, y: number, dy: number): void {
    this.#send(id, { t: 'scroll', x, y, dy });
  }

  key(id: string, name: string): void {
    const key = Object.hasOwn(KEYS, name) ? KEYS[name] : undefined;
    if (typeof key === 'string') this.#send(id, { t: 'button', name: key });
    else if (key !== undefined) this.#send(id, { t: 'key', usage: key });
  }

  text(id: string, text: string): void {
    if (text) this.#send(id, { t: 'text', text: text.slice(0, TEXT_LIMIT) });
  }

  #send(id: string, call: { t: string } & Record<string, unknown>): void {
    this.#mirrors.get(id)?.helper.send(call);
  }
}
