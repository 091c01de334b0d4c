/** Runs the program's self-test on a folder, a home and a profile of its own, and leaves nothing behind. */
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { standAlone } from '../own-ground.js';
import { props } from './props.js';

/** Of the run; a prop fills those that it needs. */
const PLACES = ['fixture', 'home', 'profile', 'programs', 'sdk'];
const MAIN = resolve(import.meta.dirname, '../../out/main/main.js');

/**
 * @param {{ focus?: string, window?: boolean, folder?: boolean, phone?: boolean, env?: Record<string, string>,
 *   started?: (child: import('node:child_process').ChildProcess) => void, write?: (text: string) => void }} options
 *   `folder: false` runs only what needs no folder; with `phone: false` there are the devices of this machine, if any;
 *   `write` gets all that the program prints.
 * @returns {Promise<number>} the program's exit code
 */
export async function runSelfTest(options = {}) {
  const { focus = '', window = false, folder = true, phone = true, env = {}, started, write } = options;
  // The props make repositories too.
  standAlone(process.env);
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-selftest-')));
  const places = Object.fromEntries(PLACES.map((name) => [name, join(root, name)]));
  try {
    // The program has a working folder of its own.
    const shots = env.TARVIK_SMOKE_SHOTS ?? process.env.TARVIK_SMOKE_SHOTS;
    if (shots) mkdirSync(shots, { recursive: true });
    const brought = {};
    for (const prop of props({ folder, phone })) Object.assign(brought, prop(places));
    const { DISPLAY, WAYLAND_DISPLAY, ...inherited } = process.env;
    const child = spawn(process.execPath, ['--enable-source-maps', MAIN], {
      cwd: root,
      env: {
        ...inherited,
        ...(window ? { DISPLAY, WAYLAND_DISPLAY } : {}),
        HOME: places.home,
        SHELL: '/bin/sh',
        PATH: places.programs + delimiter + process.env.PATH,
        // A quiet npm would keep what tasks print from their console.
        npm_config_loglevel: 'notice',
        TARVIK_USER_DATA: places.profile,
        TARVIK_SMOKE: '1',
        TARVIK_SMOKE_FOCUS: focus,
        ...brought,
        ...env,
        ...(shots ? { TARVIK_SMOKE_SHOTS: resolve(shots) } : {}),
      },
      stdio: ['ignore', write ? 'pipe' : 'inherit', write ? 'pipe' : 'inherit'],
    });
    if (write) for (const stream of [child.stdout, child.stderr]) stream.on('data', (chunk) => write(String(chunk)));
    started?.(child);
    return await new Promise((done, fail) => {
      child.on('error', fail);
      child.on('close', (code) => done(code ?? 1));
    });
  } finally {
    rmSync(root, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}
