/** What is built, from which rooms, and where it lies at run time. */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';

/** Loaded only when something is stale: a start that builds nothing should not wait for the builder. */
const build = async (config) => (await import('vite')).build(config);

/** A packaged build gets updates, knows itself and says that it is in use; one from the sources does none of it. */
const settings = {
  feed: process.env.TARVIK_BUILD_FEED ?? '',
  build: process.env.TARVIK_BUILD_ID ?? '',
  telemetry: process.env.TARVIK_BUILD_TELEMETRY ?? '',
};

const quiet = { configFile: false, logLevel: 'warn', publicDir: false };

/** Programs for Node.js: packages stay outside, so that their binaries are found. */
export function node(outDir, format, entries) {
  const input = Object.fromEntries(Object.entries(entries).filter(([, file]) => existsSync(file)));
  return build({
    ...quiet,
    define: { BUILD_SETTINGS: JSON.stringify(settings) },
    // The terminal component exports its names only in its module form, which Node.js does not find by itself. The
    // socket library would be read as many small files before the window can open.
    ssr: { noExternal: [/^@xterm\//, 'ws'] },
    resolve: { alias: { '@xterm/headless': '@xterm/headless/lib-headless/xterm-headless.mjs' } },
    build: {
      ssr: true,
      target: 'node20',
      outDir,
      emptyOutDir: true,
      minify: false,
      sourcemap: true,
      rolldownOptions: {
        input,
        output: {
          format,
          entryFileNames: format === 'cjs' ? '[name].cjs' : '[name].js',
          chunkFileNames: format === 'cjs' ? '[name]-[hash].cjs' : '[name]-[hash].js',
        },
      },
    },
  });
}

/** A room with all that it may import, as its compiler knows them. */
function withReferences(room, found = new Set()) {
  if (found.has(room)) return found;
  found.add(room);
  const { references = [] } = JSON.parse(readFileSync(join('src', room, 'tsconfig.json'), 'utf8'));
  for (const { path } of references) withReferences(basename(path), found);
  return found;
}

/** `rooms`: whatever changes there makes the target stale. */
export const targets = {
  core: {
    rooms: withReferences('core'),
    folder: 'resources/native',
    build: (folder) => node(folder, 'cjs', { index: 'src/core/core.ts' }),
  },
  main: {
    rooms: withReferences('main'),
    folder: 'out/main',
    build: (folder) =>
      node(folder, 'es', {
        main: 'src/main/main.ts',
        'terminal-host': 'src/hosts/terminal/terminal-host.ts',
        'screen-mirror': 'src/hosts/terminal/screen-mirror.ts',
        'keyring-host': 'src/hosts/keyring/keyring-host.ts',
        'emulator-host': 'src/hosts/emulator/emulator-host.ts',
        'proxy-host': 'src/hosts/proxy/proxy-host.ts',
        'har-worker': 'src/hosts/proxy/har-worker.ts',
        'usage-worker': 'src/main/agents/usage/usage-worker.ts',
        'script-worker': 'src/main/proxy/scripts/script-worker.ts',
      }),
  },
  // One file without others beside it: agents start it again and again, and wait for it.
  relay: {
    rooms: withReferences('hosts'),
    folder: 'out/relay',
    build: (folder) => node(folder, 'cjs', { 'tarvik-mcp': 'src/hosts/relay/tarvik-mcp.ts' }),
  },
  bridge: {
    rooms: withReferences('bridge'),
    folder: 'out/bridge',
    build: (folder) =>
      build({
        ...quiet,
        build: {
          outDir: folder,
          emptyOutDir: true,
          sourcemap: true,
          lib: { entry: 'src/bridge/bridge.ts', formats: ['iife'], name: 'tarvikBridge', fileName: () => 'bridge.js' },
        },
      }),
  },
  // Its compiler builds nothing, so it has no references.
  page: {
    rooms: ['shared', 'bridge', 'renderer'],
    folder: 'out/renderer',
    build: async (folder) => {
      const [{ svelte }, { startFonts }, { lateStyles }] = await Promise.all([
        import('@sveltejs/vite-plugin-svelte'),
        import('./start-fonts.js'),
        import('./late-styles.js'),
      ]);
      return build({
        ...quiet,
        root: resolve('src/renderer'),
        plugins: [svelte({ configFile: false }), startFonts(), lateStyles()],
        worker: { format: 'es' },
        build: {
          outDir: resolve(folder),
          emptyOutDir: true,
          target: 'chrome120',
          sourcemap: false,
          // Small fonts written into the style sheet would be refused by the page's security policy.
          assetsInlineLimit: 0,
          chunkSizeWarningLimit: 8000,
          rolldownOptions: {
            // The code editor alone takes longer than it finds usual.
            checks: { bundlerTimings: false },
            input: readdirSync('src/renderer')
              .filter((name) => name.endsWith('.html'))
              .map((name) => resolve('src/renderer', name)),
          },
        },
      });
    },
  },
};
