/** Runs the program's self-test on a folder, a home and a profile of its own, and leaves nothing behind. */
import { spawn } from 'node:child_process';
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { makeProfile, makePrograms, makeRepository } from './fixture.js';

const MAIN = resolve(import.meta.dirname, '../../out/main/main.js');

/**
 * @param {{ focus?: string, window?: boolean, folder?: boolean, env?: Record<string, string>,
 *   started?: (child: import('node:child_process').ChildProcess) => void, write?: (text: string) => void }} options
 *   `folder: false` runs only what needs no folder; `write` gets all that the program prints.
 * @returns {Promise<number>} the program's exit code
 */
export async function runSelfTest({ focus = '', window = false, folder = true, env = {}, started, write } = {}) {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-selftest-')));
  const [home, profile, programs, fixture] = ['home', 'profile', 'bin', 'fixture'].map((name) => join(root, name));
  try {
    makeProfile(profile);
    makePrograms(programs, home);
    if (folder) makeRepository(fixture);
    const { DISPLAY, WAYLAND_DISPLAY, ...inherited } = process.env;
    const child = spawn(process.execPath, ['--enable-source-maps', MAIN], {
      cwd: root,
      env: {
        ...inherited,
        ...(window ? { DISPLAY, WAYLAND_DISPLAY } : {}),
        HOME: home,
        SHELL: '/bin/sh',
        PATH: programs + delimiter + process.env.PATH,
        // A quiet npm would keep what tasks print from their console.
        npm_config_loglevel: 'notice',
        TARVIK_USER_DATA: profile,
        CLAUDE_CONFIG_DIR: join(home, '.claude'),
        TARVIK_SMOKE: '1',
        TARVIK_SMOKE_AGENT_BIN: programs,
        TARVIK_SMOKE_CHAT_AGENT: join(programs, 'claude'),
        TARVIK_SMOKE_FOCUS: focus,
        ...(folder ? { TARVIK_SMOKE_FOLDER: fixture, TARVIK_SMOKE_GIT: '1' } : {}),
        ...env,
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
