/** One device's live screen, as a page sees it: from the request to the pictures on a canvas, and back after a loss. */
import type { MirrorEvent } from '../../shared/devices.ts';
import { answered } from '../failure.ts';
import { type AccessUnit, H264Stream } from './h264-stream.ts';
import { type Paint, painterFor } from './raw-painter.ts';

/** Between the pictures given to a decoder (µs), which wants to know when each is due. */
const FRAME_US = 16_666;
/** After this silence (ms) the last picture is whole. */
const SETTLE_MS = 60;
const FIRST_PICTURE_MS = 3_000;
const RECOVER_MS = 1_200;
/** The longest pause (ms) between two requests for a whole picture. */
const RECOVER_CAP_MS = 10_000;
const RESTART_SLOW_MS = 1_500;
const COME_BACK_MS = 1_000;
/** After a picture that came in parts, a sender's word that it is whole is waited on for so long (ms) ... */
const PATIENCE_MS = 30;
/** ... until nothing was torn for this long. */
const TORN_MS = 30_000;
/** Pictures that may wait for a decoder: more, and the screen would show what was a second ago. */
const MOST_WAITING = 60;

type Timer = 'settle' | 'picture' | 'slow' | 'comeBack';
type Transport = 'video' | 'images' | 'raw';

interface Surfaces {
  /** For video and stills. */
  picture: HTMLCanvasElement;
  /** For uncompressed pictures. */
  raw: HTMLCanvasElement;
  stage: HTMLElement;
}

export class Mirror {
  status = $state<'starting' | 'waiting' | 'live' | 'reconnecting' | 'stopped'>('starting');
  error = $state<string | null>(null);
  transport = $state<Transport>('video');
  /** Of the last picture, in its own pixels; 0 before the first. */
  width = $state(0);
  height = $state(0);
  id = $state<string | null>(null);
  /** The finger's path is sent as it happens, in parts of the screen. */
  takesTouches = $state(false);
  viewOnly = $state(false);

  #surfaces: Surfaces | null = null;
  #stream = new H264Stream();
  #decoder: VideoDecoder | null = null;
  #codec: string | null = null;
  #needsKey = true;
  #paint: Paint | null = null;
  #clock = 0;
  #image: ImageData | null = null;
  /** The newest picture that waits while the one before is copied. */
  #next: VideoFrame | null = null;
  #copying = false;
  /** Counts starts and stops: an answer from before the last one is late. */
  #generation = 0;
  #timers: Partial<Record<Timer, ReturnType<typeof setTimeout>>> = {};
  #unsubscribe: (() => void) | null = null;
  /** Typed while the device was still being reached. */
  #ahead: ((id: string) => void)[] = [];
  #frames = 0;
  #tornAt = -Infinity;

  /** @param sized hears the size of the pictures, once they are drawn in a new one */
  constructor(private sized: (width: number, height: number) => void) {}

  showOn(surfaces: Surfaces): void {
    this.#surfaces = surfaces;
  }

  /** @param again the mirror was lost and comes back by itself */
  async start(deviceId: string, again = false): Promise<void> {
    this.stop();
    const generation = this.#generation;
    if (!again) this.status = 'starting';
    this.error = null;
    this.transport = 'video';
    this.viewOnly = false;
    this.#stream.reset();
    const started = await answered(() => tarvik.deviceMirror.start(deviceId));
    if (generation !== this.#generation) {
      if (started.ok) tarvik.deviceMirror.stop(started.mirrorId);
      return;
    }
    if (!started.ok) {
      if (again) this.#comeBack(deviceId);
      else this.#end(started.error || 'The screen could not be mirrored.');
      return;
    }
    this.id = started.mirrorId;
    this.transport = started.transport ?? 'video';
    this.takesTouches = started.liveTouch === true || this.transport === 'raw';
    this.viewOnly = started.viewOnly === true;
    if (!again) this.status = 'waiting';
    this.#wantPicture(FIRST_PICTURE_MS);
    this.#unsubscribe = tarvik.deviceMirror.onEvent((event) => {
      if (event.mirrorId !== this.id) return;
      if (event.kind === 'waiting' && event.lost) this.#comeBack(deviceId);
      this.#hear(event);
    });
    for (const type of this.#ahead.splice(0)) type(started.mirrorId);
  }

  /** Whoever has just asked for a screen types at once: it is for that device, which hears it when it is reached. */
  whenReached(type: (id: string) => void): void {
    if (this.id !== null) type(this.id);
    else if (this.status === 'starting') this.#ahead.push(type);
  }

  stop(): void {
    this.#generation++;
    this.#ahead = [];
    for (const timer of Object.values(this.#timers)) clearTimeout(timer);
    this.#unsubscribe?.();
    this.#unsubscribe = null;
    if (this.id !== null) tarvik.deviceMirror.stop(this.id);
    this.id = null;
    this.#closeDecoder();
  }

  /** What is on screen now, as a PNG; null when there is nothing. */
  async snapshot(): Promise<Uint8Array | null> {
    const surface = this.surface;
    if (!surface || this.width === 0) return null;
    const picture = await new Promise<Blob | null>((resolve) => surface.toBlob(resolve, 'image/png'));
    return picture && new Uint8Array(await picture.arrayBuffer());
  }

  /** Its keys are typed by Android's own command, which knows the letters of an English keyboard. */
  get isOverAdb(): boolean {
    return !this.takesTouches && !this.viewOnly;
  }

  get surface(): HTMLCanvasElement | undefined {
    return this.#surfaces?.[this.transport === 'raw' ? 'raw' : 'picture'];
  }

  #comeBack(deviceId: string): void {
    this.#after('comeBack', COME_BACK_MS, () => void this.start(deviceId, true));
  }

  #hear(event: MirrorEvent): void {
    switch (event.kind) {
      case 'video':
        return this.#hearVideo(event.bytes, event.settled === true);
      case 'image':
        return void this.#drawStill(event.bytes);
      case 'frame':
        if (event.takenAt > 0) this.#mark('lag', Math.round(Date.now() - event.takenAt));
        return this.#paintRaw(event.width, event.height, event.bytes);
      case 'reset':
        this.transport = event.transport;
        clearTimeout(this.#timers.settle);
        clearTimeout(this.#timers.slow);
        this.#stream.reset();
        this.#closeDecoder();
        if (event.transport !== 'video') return;
        this.#wantPicture(FIRST_PICTURE_MS);
        return this.#after('slow', RESTART_SLOW_MS, () => {
          if (this.status === 'live' || this.status === 'waiting') this.status = 'reconnecting';
        });
      case 'waiting':
        if (this.status !== 'stopped') this.status = 'reconnecting';
        return;
      case 'ended':
        this.#end(event.error ?? null);
    }
  }

  #end(error: string | null): void {
    this.status = 'stopped';
    this.error = error;
    this.#ahead = [];
    clearTimeout(this.#timers.picture);
    this.#closeDecoder();
  }

  // Video

  #hearVideo(bytes: Uint8Array, settled: boolean): void {
    clearTimeout(this.#timers.slow);
    for (const unit of this.#stream.push(bytes)) this.#decode(unit);
    if (this.#stream.takeCut()) {
      this.#tornAt = performance.now();
      this.#recover();
      if (this.id !== null) tarvik.deviceMirror.refresh(this.id);
      return;
    }
    const isTorn = performance.now() - this.#tornAt < TORN_MS;
    if (settled && !isTorn) this.#flush();
    else this.#after('settle', settled ? PATIENCE_MS : SETTLE_MS, () => this.#flush());
  }

  #flush(): void {
    clearTimeout(this.#timers.settle);
    for (const unit of this.#stream.flush()) this.#decode(unit);
  }

  #decode({ bytes, key }: AccessUnit): void {
    const { codec } = this.#stream;
    if (codec === null) return;
    if (!this.#decoder || this.#codec !== codec) this.#openDecoder(codec);
    if (!this.#decoder || (this.#needsKey && !key)) return;
    if (this.#decoder.decodeQueueSize > MOST_WAITING) return this.#recover();
    this.#needsKey = false;
    try {
      this.#decoder.decode(
        new EncodedVideoChunk({ type: key ? 'key' : 'delta', timestamp: this.#clock, data: bytes as BufferSource }),
      );
    } catch {
      // What is wrong with it the decoder tells its error handler.
    }
    this.#clock += FRAME_US;
  }

  #openDecoder(codec: string): void {
    this.#closeDecoder();
    try {
      const decoder = new VideoDecoder({
        output: (frame) => this.#show(frame),
        error: () => {
          if (this.#decoder === decoder) this.#recover();
        },
      });
      decoder.configure({ codec, optimizeForLatency: true });
      this.#decoder = decoder;
      this.#codec = codec;
    } catch {
      this.#end('This machine cannot decode the video the device is sending.');
    }
  }

  #closeDecoder(): void {
    const decoder = this.#decoder;
    this.#decoder = this.#codec = null;
    this.#needsKey = true;
    if (decoder && decoder.state !== 'closed') decoder.close();
  }

  /** What follows builds on a picture that is missing: only a whole one helps. */
  #recover(): void {
    this.#closeDecoder();
    if (this.status === 'live') this.status = 'waiting';
    this.#wantPicture(RECOVER_MS);
  }

  /** Asks for a whole picture until one has come: a still screen would send none by itself. */
  #wantPicture(pause: number): void {
    this.#after('picture', pause, () => {
      const isMissing = this.status === 'waiting' || this.status === 'reconnecting' || this.#needsKey;
      if (this.id === null || this.transport !== 'video' || this.status === 'stopped' || !isMissing) return;
      tarvik.deviceMirror.refresh(this.id);
      this.#wantPicture(Math.min(pause * 2, RECOVER_CAP_MS));
    });
  }

  // Drawing

  async #drawStill(png: Uint8Array): Promise<void> {
    const generation = this.#generation;
    const decoder = new ImageDecoder({ data: png as BufferSource, type: 'image/png' });
    const still = await decoder.decode().catch(() => null);
    decoder.close();
    if (still && generation === this.#generation) this.#show(still.image);
    else still?.image.close();
  }

  #show(picture: VideoFrame): void {
    this.#next?.close();
    this.#next = picture;
    if (!this.#copying) void this.#drawNext();
  }

  /** By way of its bytes: of each picture that a canvas draws itself the browser keeps a copy, half a gigabyte in all. */
  async #drawNext(): Promise<void> {
    this.#copying = true;
    for (let picture = this.#next; picture; picture = this.#next) {
      this.#next = null;
      const generation = this.#generation;
      const { width, height } = picture.visibleRect!;
      const before = this.#image;
      const image = before?.width === width && before.height === height ? before : new ImageData(width, height);
      this.#image = image;
      const layout = await picture.copyTo(image.data, { format: 'RGBA' }).catch(() => null);
      picture.close();
      if (layout && generation === this.#generation) this.#draw(image);
    }
    this.#copying = false;
  }

  #draw(image: ImageData): void {
    const canvas = this.#surfaces?.picture;
    if (!canvas) return;
    const { width, height } = image;
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    canvas.getContext('2d', { alpha: false })?.putImageData(image, 0, 0);
    this.#drawn(width, height);
  }

  #paintRaw(width: number, height: number, pixels: Uint8Array): void {
    const canvas = this.#surfaces?.raw;
    if (!canvas) return;
    this.#paint ??= painterFor(canvas);
    if (!this.#paint) return this.#end('This machine cannot draw the emulator’s screen.');
    this.#paint(width, height, pixels);
    this.#drawn(width, height);
  }

  #drawn(width: number, height: number): void {
    this.#mark('frames', ++this.#frames);
    if (this.status !== 'stopped') this.status = 'live';
    if (width === this.width && height === this.height) return;
    this.width = width;
    this.height = height;
    requestAnimationFrame(() => this.sized(width, height));
  }

  /** For whoever looks into the page from outside. */
  #mark(name: 'frames' | 'lag', value: number): void {
    if (this.#surfaces) this.#surfaces.stage.dataset[name] = String(value);
  }

  #after(name: Timer, pause: number, run: () => void): void {
    clearTimeout(this.#timers[name]);
    this.#timers[name] = setTimeout(run, pause);
  }
}
