import { svelte } from '@sveltejs/vite-plugin-svelte';
import { defineConfig } from 'vitest/config';

/** A wait ends when what it waits for is there: only what never comes may take this long, also on a busy machine. */
const patient = {
  testTimeout: 120_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 60_000 } },
  // Real shells, tools and gits may be late once on a busy machine. The report names what was tried again.
  retry: 1,
};

export default defineConfig({
  test: {
    globalSetup: './tests/own-ground.ts',
    // On a busy machine a worker that has done its work may be slow to end: that is no failure.
    teardownTimeout: 120_000,
    projects: [
      {
        test: {
          name: 'node',
          environment: 'node',
          include: ['src/{shared,core,desktop,main,hosts,selftest}/**/*.test.ts'],
          ...patient,
        },
      },
      {
        plugins: [svelte({ configFile: false })],
        // Without the browser's side of Svelte, effects silently never run.
        resolve: { conditions: ['browser'] },
        test: { name: 'page', environment: 'jsdom', include: ['src/{renderer,bridge}/**/*.test.ts'], ...patient },
      },
      {
        test: {
          name: 'program',
          environment: 'node',
          include: ['tests/program/**/*.test.ts'],
          ...patient,
          // Many steps, each with a limit of its own: together they may take this long.
          testTimeout: 300_000,
          maxWorkers: 4,
          // Browsers beside them are late more often.
          retry: 2,
          // Behind the others: browsers and shells beside hundreds of small tests make both slow.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
