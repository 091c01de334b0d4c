/**
 * The control service of a running emulator: `node emulator.js STATE SERIAL [WIDTHxHEIGHT]`. It registers below STATE/run, which is
 * the XDG_RUNTIME_DIR of whoever is to find it, notes what it is told in STATE/controlled, with its name, and ends with
 * its device. The next emulator at the same serial has the same port here, too.
 * Each picture has one colour, from which its number can be read: 4 times the red, and a quarter of the green.
 */
import { randomBytes } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import grpc from '@grpc/grpc-js';
import { loadSync } from '@grpc/proto-loader';

const [, , state, serial, display = '1080x2400'] = process.argv;
const token = randomBytes(8).toString('hex');
const definition = loadSync(join(import.meta.dirname, 'emulator.proto'), { longs: Number, defaults: true });
const { EmulatorController } = grpc.loadPackageDefinition(definition).android.emulation.control;

const DISPLAY = display.split('x').map(Number);
let rotation = 0;
const device = () => {
  const file = join(state, 'devices', serial);
  return existsSync(file) ? readFileSync(file, 'utf8').trim().split(' ').slice(3).join(' ') : null;
};
const own = device();
const note = (what, said) =>
  appendFileSync(join(state, 'controlled'), `${JSON.stringify({ [what]: said, by: own?.split(' ')[0] })}\n`);

/** Only its owner may drive an emulator. */
const guarded = (answer) => (call, done) => {
  if (call.metadata.get('authorization')[0] === `Bearer ${token}`) return answer(call, done);
  const refusal = { code: grpc.status.UNAUTHENTICATED, details: 'No valid token.' };
  if (done) done(refusal);
  else call.emit('error', refusal);
};

const server = new grpc.Server({ 'grpc.max_send_message_length': -1 });
server.addService(EmulatorController.service, {
  getStatus: guarded((_call, done) => {
    const entry = Object.entries({ 'hw.lcd.width': String(DISPLAY[0]), 'hw.lcd.height': String(DISPLAY[1]) });
    done(null, { booted: true, hardware: { entry: entry.map(([key, value]) => ({ key, value })) } });
  }),
  streamScreenshot: guarded((call) => {
    const { format, width: most, height: highest } = call.request;
    note('asked', { format, width: most, height: highest });
    // As large as fits, in the proportions of the display.
    let number = 0;
    let ready = true;
    call.on('drain', () => (ready = true));
    const timer = setInterval(() => {
      if (!ready) return;
      const [across, down] = rotation % 2 ? [...DISPLAY].reverse() : DISPLAY;
      const scale = Math.min(most / across, highest / down);
      const [width, height] = [across, down].map((side) => Math.floor(side * scale));
      const pixels = Buffer.alloc(width * height * 3, Uint8Array.of((number >> 2) & 255, (number & 3) * 64 + 32, 96));
      const facts = { format, width, height, rotation: { quarters: rotation } };
      ready = call.write({ format: facts, pixels, seq: number, takenAt: Math.round(Date.now() * 1000) });
      number++;
    }, 1000 / 60);
    call.on('cancelled', () => clearInterval(timer));
  }),
  sendTouch: guarded((call, done) => {
    note(
      'touch',
      call.request.touches.map(({ x, y, identifier, pressure }) => [x, y, identifier, pressure]),
    );
    done(null, {});
  }),
  sendKey: guarded((call, done) => {
    note('key', call.request);
    done(null, {});
  }),
  setPhysicalModel: guarded((call, done) => {
    const degrees = call.request.value.data[2];
    rotation = [0, 90, 180, -90].indexOf(degrees);
    note('turned', degrees);
    done(null, {});
  }),
});

const places = join(state, `control-${serial}`);
const begin = () => {
  const former = existsSync(places) ? readFileSync(places, 'utf8') : 0;
  server.bindAsync(`127.0.0.1:${former}`, grpc.ServerCredentials.createInsecure(), (error, port) => {
    // Whoever had it is just ending.
    if (error) return setTimeout(begin, 50);
    writeFileSync(places, String(port));
    const folder = join(state, 'run/avd/running');
    const file = join(folder, `pid_${process.pid}.ini`);
    mkdirSync(folder, { recursive: true });
    writeFileSync(file, `port.serial=${/\d+/.exec(serial)}\ngrpc.port=${port}\ngrpc.token=${token}\n`);
    const end = () => {
      rmSync(file, { force: true });
      process.exit();
    };
    process.on('SIGTERM', end);
    setInterval(() => device() === own || end(), 50);
  });
};
begin();
