import { svelte } from '@sveltejs/vite-plugin-svelte';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    globalSetup: './tests/own-ground.ts',
    projects: [
      {
        test: {
          name: 'node',
          environment: 'node',
          include: ['src/{shared,core,desktop,main,hosts}/**/*.test.ts', 'tests/unit/**/*.test.ts'],
          testTimeout: 20_000,
        },
      },
      {
        plugins: [svelte({ configFile: false })],
        // Without the browser's side of Svelte, effects silently never run.
        resolve: { conditions: ['browser'] },
        test: { name: 'page', environment: 'jsdom', include: ['src/{renderer,bridge}/**/*.test.ts'] },
      },
      {
        test: {
          name: 'program',
          environment: 'node',
          include: ['tests/program/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          // A wait ends when what it waits for is there; only a missing thing may take this long.
          expect: { poll: { timeout: 20_000 } },
          maxWorkers: 4,
          // Behind the others: browsers and shells beside hundreds of small tests make both slow.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
