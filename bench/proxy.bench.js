/** What an app pays for being read: the proxy's engine beside the same requests sent straight to the server. */
import { fork } from 'node:child_process';
import { rmSync } from 'node:fs';
import http from 'node:http';
import https from 'node:https';
import net from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import tls from 'node:tls';
import { gzipSync } from 'node:zlib';
import { percentile, report, timed } from './figures.js';

const CONNECTIONS = 64;
const REQUESTS = 12_000;
const body = Buffer.alloc(1_000, 'x');
const large = Buffer.alloc(1024 * 1024, 'x');
const LONG = 12;
/** Unpacked it is forty megabytes. */
const packed = gzipSync(
  JSON.stringify(Array.from({ length: 700_000 }, (_, id) => ({ id, name: `Boat ${id}`, berth: id % 97 }))),
);

const host = fork('out/main/proxy-host.js', ['0'], { serialization: 'advanced' });
let last = 0;
const waiting = new Map();
host.on('message', ({ seq, result, error }) => waiting.get(seq)(error ? Promise.reject(new Error(error)) : result));
const call = (method, ...args) =>
  new Promise((resolve) => {
    waiting.set(++last, resolve);
    host.send({ message: { seq: last, method, args } });
  });

const root = await call('proxyCreateCa');
const settings = {
  ...root,
  port: 0,
  decryptAll: true,
  hosts: [],
  rules: [],
  repository: '',
  devices: [],
  loopbackDevice: true,
};
const { port } = await call('proxyStart', settings);
const serve = (request, response) => {
  if (request.url === '/packed') return response.writeHead(200, { 'Content-Encoding': 'gzip' }).end(packed);
  if (request.url !== '/large') return response.end(body);
  let left = 1_024;
  const more = () => {
    while (left-- > 0) if (!response.write(large)) return response.once('drain', more);
    response.end();
  };
  more();
};
const plain = http.createServer(serve).listen(0, '127.0.0.1');
// Signed by itself, as on a developer's own machine.
const secure = https.createServer({ cert: root.cert, key: root.key }, serve).listen(0, '127.0.0.1');
await new Promise((resolve) => secure.once('listening', resolve));

/** Keeps reading what is new, as the main process does. */
let listens = true;
const pump = (async () => {
  while (listens) await call('proxyNext', 100);
})();

async function load(agent, to, viaProxy, requests = REQUESTS) {
  const times = [];
  let left = requests;
  const one = () =>
    new Promise((resolve, reject) => {
      const started = performance.now();
      const address = `${to.protocol}//localhost:${to.port}/x`;
      const options = viaProxy
        ? { port, path: address, headers: { host: `localhost:${to.port}` } }
        : { port: to.port, path: '/x' };
      const ask = to.protocol === 'https:' ? https : http;
      const request = ask.request(
        {
          host: '127.0.0.1',
          agent,
          rejectUnauthorized: false,
          ...options,
          ...(to.protocol === 'https:' && { port: to.port, path: '/x' }),
        },
        (response) => {
          response.resume();
          response.on('end', () => (times.push(performance.now() - started), resolve()));
        },
      );
      request.on('error', reject);
      request.end();
    });
  const took = await timed(() =>
    Promise.all(
      Array.from({ length: CONNECTIONS }, async () => {
        while (left-- > 0) await one();
      }),
    ),
  );
  return { rate: (requests / took) * 1_000, median: percentile(times, 0.5) };
}

/** Connections of an app: behind the proxy they begin with CONNECT. */
class ThroughProxy extends https.Agent {
  createConnection(options, done) {
    const socket = net.connect(port, '127.0.0.1');
    socket.write(`CONNECT localhost:${options.port} HTTP/1.1\r\n\r\n`);
    socket.once('data', () => {
      const joined = tls.connect({ socket, servername: 'localhost', ca: root.cert });
      joined.once('secureConnect', () => done(null, joined)).once('error', done);
    });
  }
}

const kept = { keepAlive: true, maxSockets: CONNECTIONS };
const at = (server, protocol) => ({ protocol, port: server.address().port });
const ours = await load(new http.Agent(kept), at(plain, 'http:'), true);
const bare = await load(new http.Agent(kept), at(plain, 'http:'), false);
report(`requests a second over ${CONNECTIONS} connections`, ours.rate, '/s', {
  tool: 'without the proxy',
  value: bare.rate,
});
report('  median of one', ours.median, 'ms', { tool: 'without the proxy', value: bare.median });
// Of each new one the engine looks up whose program it comes from.
const fresh = await load(new http.Agent(), at(plain, 'http:'), true, 1_000);
const bareFresh = await load(new http.Agent(), at(plain, 'http:'), false, 1_000);
report('  on a connection of its own', fresh.median, 'ms', { tool: 'without the proxy', value: bareFresh.median });
const oursTls = await load(new ThroughProxy(kept), at(secure, 'https:'), false);
const bareTls = await load(new https.Agent(kept), at(secure, 'https:'), false);
report('the same over TLS', oursTls.rate, '/s', { tool: 'without the proxy', value: bareTls.rate });

const download = (path) =>
  new Promise((resolve, reject) => {
    const { port: to } = plain.address();
    http
      .get({ port, path: `http://localhost:${to}${path}`, headers: { host: 'localhost' } }, (response) => {
        response.resume();
        response.on('end', resolve);
      })
      .on('error', reject);
  });
const took = await timed(() => download('/large'));
report('1 GB passed on', 1_024 / (took / 1_000), 'MB/s');

await call('proxyClear');
const before = await call('proxySend', {
  method: 'GET',
  url: `http://localhost:${plain.address().port}/x`,
  headers: [],
});
for (let count = 0; count < LONG; count++) await download('/packed');
const file = join(tmpdir(), `tarvik-bench-${process.pid}.har`);
const ids = Array.from({ length: LONG }, (_, at) => before + 1 + at);
let isSaving = true;
const waits = [];
const saved = timed(() => call('proxySaveHar', ids, file, '1')).finally(() => (isSaving = false));
while (isSaving) waits.push(await timed(() => download('/x')));
report(`${LONG} long answers saved as HAR`, await saved, 'ms');
report('  an app waits meanwhile at most', Math.max(...waits), 'ms');
rmSync(file);

listens = false;
await pump;
host.disconnect();
process.exit();
