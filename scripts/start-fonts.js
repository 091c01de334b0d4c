import { runnerImport } from 'vite';

/** The faces that the first picture is drawn with; the page asks for them before its scripts have said so. */
const FIRST = [/^box-/, /^inter-latin-[456]00-normal/, /^JetBrainsMono-(Regular|Medium|SemiBold)/];
const BOX_FONT = 'virtual:box-font';

/** Makes the box-drawing font a file like the others, and has the window's page load what it begins with. */
export function startFonts() {
  let box;
  return {
    name: 'start-fonts',
    async buildStart() {
      const { module } = await runnerImport('./src/renderer/terminals/box-font.ts');
      box = this.emitFile({ type: 'asset', name: 'box.ttf', source: module.buildBoxFont() });
    },
    resolveId: (id) => (id === BOX_FONT ? `\0${BOX_FONT}` : null),
    load: (id) => (id === `\0${BOX_FONT}` ? `export default import.meta.ROLLUP_FILE_URL_${box};` : null),
    transformIndexHtml: {
      order: 'post',
      handler(_, { filename, bundle }) {
        if (!filename.endsWith('/index.html')) return [];
        const files = Object.keys(bundle);
        return FIRST.flatMap((face) => {
          const found = files.filter((file) => /\.(ttf|woff2)$/.test(file) && face.test(file.replace('assets/', '')));
          if (found.length === 0) throw new Error(`No font is built that fits ${face}.`);
          return found.map((file) => ({
            tag: 'link',
            attrs: { rel: 'preload', as: 'font', crossorigin: true, href: `/${file}` },
            injectTo: 'head-prepend',
          }));
        });
      },
    },
  };
}
