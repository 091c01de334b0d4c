/**
 * The screen of a phone, as its recorder sends it. The picture shows its number in the six marks at its top.
 * The file "screen" (or "screen-SERIAL") says in one word how it behaves; it may change at any time:
 *
 * - still     one picture, and another one for each input (also without the file)
 * - moving    60 pictures a second
 * - torn      the same, with a pause in the middle of every tenth
 * - frozen    the connection stands, and nothing comes
 * - smaller   like "still", but its encoder does not take the display's size
 * - refuses   the device has no encoder
 */
import { appendFileSync, copyFileSync, existsSync, readFileSync, statSync, writeFileSync, writeSync } from 'node:fs';
import { join } from 'node:path';

const [, , work, state, serial, ...rest] = process.argv;
const file = (name) => readFileSync(join(import.meta.dirname, name));

function behaviour() {
  for (const name of [`screen-${serial}`, 'screen']) {
    if (existsSync(join(state, name))) return readFileSync(join(state, name), 'utf8').trim();
  }
  return 'still';
}

/** Another emulator may have its port by now. */
const connection = () => {
  try {
    return readFileSync(join(state, 'devices', serial), 'utf8')
      .trim()
      .split(' ')[4];
  } catch {
    return null;
  }
};
const own = connection();
const isConnected = () => own === connection();

/** A video has no end until its index is written, a moment after the recorder is told to stop. */
function record(place) {
  const limit = existsSync(join(state, 'record-limit'))
    ? Number(readFileSync(join(state, 'record-limit'), 'utf8'))
    : 180;
  const finish = () =>
    setTimeout(() => {
      if (existsSync(join(state, 'disk-' + serial))) copyFileSync(join(import.meta.dirname, 'screen.mp4'), place);
      process.exit(0);
    }, 400);
  process.once('SIGINT', finish);
  writeFileSync(place, file('screen.mp4').subarray(0, 1000));
  setTimeout(finish, limit * 1000);
  setInterval(() => isConnected() || process.exit(1), 100);
}

function stream(limit) {
  if (behaviour() === 'refuses') {
    console.log('Unable to configure encoder (err=-1)');
    process.exit(0);
  }
  const pictures = split(file('screen.h264'));
  const typed = () => statSync(join(state, 'typed'), { throwIfNoEntry: false })?.size ?? 0;
  const log = join(state, `sent-${serial}`);
  const logs = existsSync(log);
  const began = performance.now();
  let number = 0;
  let said = typed();
  let now = behaviour();

  const send = () => {
    const picture = pictures[number % pictures.length];
    if (now === 'torn' && number % 10 === 9) {
      const half = picture.length >> 1;
      writeSync(1, picture.subarray(0, half));
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 30);
      writeSync(1, picture.subarray(half));
    } else writeSync(1, picture);
    if (logs) appendFileSync(log, `${number % pictures.length} ${performance.timeOrigin + performance.now()}\n`);
    number++;
  };

  setInterval(() => {
    now = behaviour();
    if (limit && performance.now() - began > limit * 1000) process.exit(0);
    if (isConnected()) return;
    // A cable is pulled in the middle of a picture.
    writeSync(1, pictures[number % pictures.length].subarray(0, 60));
    process.exit(1);
  }, 50);
  if (now === 'smaller') writeSync(1, 'WARNING: failed at 1080x2000, retrying at 360x800\n');
  if (now !== 'frozen') send();
  let due = performance.now();
  const tick = () => {
    const input = typed();
    if (now === 'moving' || now === 'torn' || (['still', 'smaller'].includes(now) && input !== said)) send();
    said = input;
    due += 1000 / 60;
    setTimeout(tick, Math.max(0, due - performance.now()));
  };
  tick();
}

/** One entry a picture, each with all its slices; parameters belong to the picture after them. */
function split(bytes) {
  const starts = [];
  for (let at = bytes.indexOf('\0\0\x01', 0, 'latin1'); at >= 0; at = bytes.indexOf('\0\0\x01', at + 3, 'latin1')) {
    const type = bytes[at + 3] & 31;
    const begins = type > 5 || (bytes[at + 4] & 0x80) !== 0;
    starts.push({ at: bytes[at - 1] === 0 ? at - 1 : at, type, begins });
  }
  const cuts = starts.filter(({ begins }, index) => begins && (starts[index - 1]?.type ?? 1) <= 5).map(({ at }) => at);
  return cuts.map((at, index) => bytes.subarray(at, cuts[index + 1]));
}

if (work === 'record') record(rest.at(-1));
else stream(Number(/\d+/.exec(rest[0] ?? '')?.[0] ?? 0));
