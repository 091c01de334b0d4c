/** How fast a long preview follows what is typed, in the middle of it and in texts that nobody would write. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'vite';
import { percentile, report, timed } from './figures.js';
import { openProgram } from './program.js';

const { page, root, end } = await openProgram();
const folder = join(root, 'work');
mkdirSync(folder);

const chapter = (at) => `## Chapter ${at}

Some *words* about \`code${at}\`, with [a link](https://example.com/${at}) and **more** of them.
A second line, which says what the first one left out, and goes on for a while.

- one thing
- another, with \`code\`
  1. and what belongs to it
- [x] a task

| Name | What it does |
| --- | --- |
| first${at} | something |
| second | something **else** |

\`\`\`ts
export const value${at} = (from: number) => from * ${at};
\`\`\`

> Somebody said so.

`;
let text = '';
for (let at = 0; text.length < 200_000; at++) text += chapter(at);
const place = text.indexOf('\n', text.length / 2);
writeFileSync(join(folder, 'long.md'), `${text.slice(0, place)}\n\nHERE\n\n${text.slice(place)}`);

const file = join(folder, 'long.md');
await page.evaluate(
  ([folder, file]) => {
    const tree = { type: 'group', id: 'pane', items: [{ kind: 'file', id: file }], activeId: file };
    localStorage.setItem('tarvik.root.last', folder);
    localStorage.setItem('tarvik.layout', JSON.stringify({ sections: { [folder]: { tree, at: 1 } } }));
  },
  [folder, file],
);
await page.reload();
await page.locator('.markdown h2').last().waitFor();
await page.waitForTimeout(2_000);

// To the word in the middle, by the editor's own search.
await page.locator('.view-line').first().click();
await page.keyboard.press('Control+f');
await page.keyboard.type('HERE');
await page.waitForTimeout(500);
await page.keyboard.press('Escape');
await page.keyboard.press('End');
await page.evaluate(() => {
  const here = [...document.querySelectorAll('.markdown p')].find((line) => line.textContent.startsWith('HERE'));
  here.scrollIntoView({ block: 'center' });
  globalThis.shown = { '.markdown': [], '.view-lines': [] };
  for (const [place, times] of Object.entries(shown)) {
    let pressed = 0;
    addEventListener('keydown', () => (pressed = performance.now()), true);
    new MutationObserver(() => {
      const began = pressed;
      pressed = 0;
      // Until the frame that shows it is drawn.
      if (began) requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - began)));
    }).observe(document.querySelector(place), { childList: true, subtree: true, characterData: true });
  }
});
await page.keyboard.type(' and what is typed'.repeat(5), { delay: 60 });
await page.waitForTimeout(200);
const { '.markdown': preview, '.view-lines': editor } = await page.evaluate(() => globalThis.shown);
for (const [name, share] of Object.entries({ median: 0.5, '95th percentile': 0.95 })) {
  const beside = { tool: 'in the editor', value: percentile(editor, share) };
  report(`a key to a preview of 200 KB that shows it, ${name}`, percentile(preview, share), 'ms', beside);
}

const lib = { entry: 'src/renderer/markdown/markdown.ts', formats: ['es'], fileName: 'markdown' };
await build({ configFile: false, logLevel: 'warn', build: { lib, outDir: join(root, 'markdown'), emptyOutDir: true } });
const { renderMarkdown } = await import(pathToFileURL(join(root, 'markdown', 'markdown.js')).href);
await end();

const MB = 1_000_000;
const fill = (text) => text.repeat(MB / text.length);
const signs = [
  '[',
  '![',
  '[a](',
  '>',
  '> ',
  '- ',
  '1. ',
  '**a ',
  '_a',
  '`',
  '` `` ',
  '\\',
  '|',
  '# ',
  '~~',
  '<http://',
  ' http://b.',
];
const shapes = signs.flatMap((sign) => [fill(sign), fill(`${sign}\n`), fill(`${sign}\n\n`), `- ${fill(sign)}`]);
shapes.push(
  `${'['.repeat(MB / 11)}${'](http://a)'.repeat(MB / 11)}`,
  `|${'a|'.repeat(MB / 4)}\n|-|\n${'|\n'.repeat(MB / 4)}`,
  Array.from({ length: 1_400 }, (_, at) => '`'.repeat(1_400 - at)).join(' '),
  `# ${fill(' ')}a`,
  `- a${fill('\n')}b`,
  `http://${fill('.')}a`,
  `|\n${fill('-')}x`,
);
let slowest = 0;
for (const shape of shapes) slowest = Math.max(slowest, await timed(() => renderMarkdown(shape)));
report(`1 MB that nobody would write, the slowest of ${shapes.length} kinds`, slowest, 'ms');
