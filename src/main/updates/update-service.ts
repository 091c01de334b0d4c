/**
 * Keeps a packaged Tarvik current: finds a newer build, fetches and checks it, and hands it over when the program ends.
 * Nothing is replaced while it runs, and whatever fails before leaves it as it was.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { constants, mkdirSync, openSync } from 'node:fs';
import { access, chmod, open, readdir, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { privateFolder } from '../../core/files/private-folder.ts';
import type { UpdateCheck, UpdateState } from '../../shared/updates.ts';
import { INSTALL_SCRIPT } from './install-script.ts';
import { bundleValue, LSREGISTER, type Mac, onDiskImage, originalBundle, runningBundle } from './mac.ts';
import { compareVersions, parseManifest, type UpdateManifest } from './manifest.ts';

const FIRST_CHECK_MS = 20_000;
const CHECK_EVERY_MS = 4 * 60 * 60 * 1_000;

interface UpdateOptions {
  mac: Mac;
  /** The server's address; null without one. */
  feed: string | null;
  /** Also for a program that runs from its sources. */
  isForced: boolean;
  version: string;
  build: string;
  profile: string;
  home: string;
  publish(state: UpdateState): void;
  quit(): Promise<void>;
}

interface StagedUpdate {
  bundle: string;
  next: string;
  work: string;
  script: string;
}

export class UpdateService {
  #state: UpdateState = { kind: 'idle' };
  /** The last one that named a newer build. */
  #offered: UpdateManifest | null = null;
  #checking: Promise<UpdateCheck> | null = null;
  #staged: StagedUpdate | null = null;
  #timer: NodeJS.Timeout | undefined;
  #reopens = false;
  #isHandedOver = false;

  constructor(private options: UpdateOptions) {}

  get enabled(): boolean {
    const { mac, feed, isForced } = this.options;
    return mac.platform === 'darwin' && feed !== null && (isForced || runningBundle(mac) !== null);
  }

  get current(): UpdateState {
    return this.#state;
  }

  #set(state: UpdateState): void {
    this.#state = state;
    this.options.publish(state);
  }

  start(): void {
    void this.#refreshIcon().catch(() => {});
    if (!this.enabled) return;
    const again = () => {
      void this.check();
      this.#timer = setTimeout(again, CHECK_EVERY_MS);
    };
    this.#timer = setTimeout(again, FIRST_CHECK_MS);
  }

  /** The system may go on showing the icon of the version before: it is told once of each. */
  async #refreshIcon(): Promise<void> {
    const { mac, profile, version } = this.options;
    const running = runningBundle(mac);
    const bundle = running && (await originalBundle(mac, running));
    if (!bundle || onDiskImage(bundle)) return;
    const marker = join(profile, 'icon-version');
    const known = await readFile(marker, 'utf8').catch(() => '');
    if (known.trim() === version) return;
    const now = new Date();
    await utimes(bundle, now, now).catch(() => {});
    await mac.run(LSREGISTER, ['-f', bundle], 10_000).catch(() => {});
    await writeFile(marker, version);
  }

  /** One at a time: whoever asks meanwhile gets its answer. */
  check(): Promise<UpdateCheck> {
    return (this.#checking ??= this.#readManifest().finally(() => (this.#checking = null)));
  }

  async #readManifest(): Promise<UpdateCheck> {
    const { feed, version, build } = this.options;
    if (!this.enabled) return { kind: 'unavailable' };
    const state = this.#state;
    if (state.kind === 'downloading' || state.kind === 'installing' || state.kind === 'ready') {
      return { kind: 'available', version: state.version };
    }
    try {
      const address = `${feed}/latest/mac-${process.arch}.json`;
      const response = await fetch(`${address}?t=${Date.now()}`);
      if (!response.ok) return { kind: 'failed', reason: `The update server answered ${response.status}.` };
      const text = await response.text();
      const manifest = parseManifest(parsed(text), address);
      if (!manifest) return { kind: 'failed', reason: 'The update server sent something unreadable.' };
      const order = compareVersions(manifest.version, version);
      const isRebuilt = order === 0 && manifest.build !== null && manifest.build !== build;
      if (order !== 1 && !isRebuilt) return { kind: 'current' };
      this.#offered = manifest;
      const known = this.#state;
      if (known.kind === 'idle' || known.version !== manifest.version) {
        this.#set({ kind: 'available', version: manifest.version });
      }
      return { kind: 'available', version: manifest.version };
    } catch {
      return { kind: 'failed', reason: 'Could not reach the update server.' };
    }
  }

  async install(): Promise<void> {
    const isBusy = this.#state.kind === 'downloading' || this.#state.kind === 'installing';
    if (!this.#offered || isBusy || this.#staged) return;
    const { version } = this.#offered;
    const checked = await this.check();
    if (checked.kind === 'failed') return this.#set({ kind: 'failed', version, reason: checked.reason });
    if (checked.kind === 'current') {
      this.#offered = null;
      return this.#set({ kind: 'idle' });
    }
    // Two clicks wait for one check: the second finds the first one's work under way.
    if (checked.kind === 'unavailable' || this.#state.kind === 'downloading') return;
    await this.#prepare(this.#offered);
  }

  async #prepare(manifest: UpdateManifest): Promise<void> {
    const { version } = manifest;
    const { mac } = this.options;
    this.#set({ kind: 'downloading', version, progress: 0 });
    let work: string | null = null;
    try {
      const bundle = await this.#replaceableBundle();
      work = await privateFolder();
      const archive = join(work, 'update.zip');
      await download(manifest, archive, (progress) => this.#set({ kind: 'downloading', version, progress }));
      this.#set({ kind: 'installing', version });
      const unpacked = join(work, 'unpacked');
      await mac.run('/usr/bin/ditto', ['-x', '-k', archive, unpacked]);
      await rm(archive, { force: true });
      const next = await this.#checkedBundle(unpacked, bundle);
      await mac.run('/usr/bin/xattr', ['-dr', 'com.apple.quarantine', next]).catch(() => {});
      const script = join(work, 'install.sh');
      await writeFile(script, INSTALL_SCRIPT);
      await chmod(script, 0o755);
      this.#staged = { bundle, next, work, script };
      this.#set({ kind: 'ready', version });
    } catch (error) {
      if (work) await rm(work, { recursive: true, force: true }).catch(() => {});
      this.#set({ kind: 'failed', version, reason: (error as Error).message });
    }
  }

  /** The one that the person has, where it may be replaced. */
  async #replaceableBundle(): Promise<string> {
    const { mac } = this.options;
    const running = runningBundle(mac);
    if (!running) throw new Error('Tarvik is not running from an app bundle.');
    const bundle = await originalBundle(mac, running);
    if (!bundle) throw new Error('Move Tarvik to the Applications folder, open it from there, and update again.');
    if (onDiskImage(bundle)) throw new Error('Tarvik cannot update itself while it runs from the disk image.');
    const folder = dirname(bundle);
    for (const place of [folder, bundle]) {
      await access(place, constants.W_OK).catch(() => {
        throw new Error(`Tarvik cannot write to ${folder}. Update it by hand from the download.`);
      });
    }
    return bundle;
  }

  /** The same program of the same makers, as they signed it. */
  async #checkedBundle(unpacked: string, running: string): Promise<string> {
    const { mac } = this.options;
    const bundles = (await readdir(unpacked)).filter((name) => name.endsWith('.app'));
    if (bundles.length !== 1) throw new Error('The download does not contain the app.');
    const next = join(unpacked, bundles[0]!);
    await mac.run('/usr/bin/codesign', ['--verify', '--deep', '--strict', next]).catch(() => {
      throw new Error('The downloaded app failed its signature check.');
    });
    const [id, nextId] = await Promise.all([running, next].map((each) => bundleValue(mac, each, 'CFBundleIdentifier')));
    if (id !== nextId) throw new Error('The download is a different app.');
    const [team, nextTeam] = await Promise.all([running, next].map((each) => this.#teamOf(each)));
    if (team && !(team === nextTeam && (await this.#isSignedBy(team, next))))
      throw new Error('The download is not signed by the same developer.');
    return next;
  }

  /** Whoever signs may write any team there: only a certificate from Apple shows that it is theirs. */
  #isSignedBy(team: string, bundle: string): Promise<boolean> {
    const requirement = `-R=anchor apple generic and certificate leaf[subject.OU] = "${team}"`;
    return this.options.mac.run('/usr/bin/codesign', ['--verify', requirement, bundle]).then(
      () => true,
      () => false,
    );
  }

  async #teamOf(bundle: string): Promise<string | undefined> {
    const { stderr } = await this.options.mac.run('/usr/bin/codesign', ['-dv', bundle]);
    return /^TeamIdentifier=(\S+)$/m.exec(stderr)?.[1];
  }

  /** Ends the program and opens the new build. Where something is at work the window asks first. */
  async restart(): Promise<void> {
    if (!this.#staged) return;
    this.#reopens = true;
    await this.options.quit();
  }

  /** Somebody has decided to stay: nothing has begun. */
  stay(): void {
    this.#reopens = this.#isHandedOver;
  }

  /** Once the program is sure to end. It does not wait: the script waits for the program. */
  stop(): void {
    clearTimeout(this.#timer);
    if (!this.#staged || this.#isHandedOver) return;
    this.#isHandedOver = true;
    // After the end of the program this is all that tells what went on.
    const logs = join(this.options.home, 'Library/Logs/Tarvik');
    mkdirSync(logs, { recursive: true });
    const log = openSync(join(logs, 'update.log'), 'a');
    const { script, bundle, next, work } = this.#staged;
    const args = [script, String(process.pid), bundle, next, work, this.#reopens ? '1' : '0'];
    spawn('/bin/sh', args, { detached: true, stdio: ['ignore', log, log] }).unref();
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** Straight to the disk, and no more than was announced. */
async function download(
  { url, size, sha256 }: UpdateManifest,
  destination: string,
  report: (progress: number) => void,
): Promise<void> {
  const response = await fetch(url);
  if (!response.ok || !response.body) throw new Error(`The download failed (${response.status}).`);
  const digest = createHash('sha256');
  const file = await open(destination, 'w');
  let received = 0;
  let reported = 0;
  try {
    for await (const chunk of response.body) {
      received += chunk.length;
      if (received > size) break;
      digest.update(chunk);
      await file.writeFile(chunk);
      const progress = received / size;
      if (progress - reported < 0.01) continue;
      reported = progress;
      report(progress);
    }
  } finally {
    await file.close();
  }
  if (received !== size) throw new Error('The download was incomplete. Try again.');
  if (digest.digest('hex') !== sha256) throw new Error('The download did not match its checksum. Try again.');
}
