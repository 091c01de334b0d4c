/** Large files in the program's own window: how soon they are there, and how long saving one holds the page. */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { percentile, report } from './figures.js';
import { leaveOpen, openOwnWindow } from './own-window.js';

const root = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-opening-')));
process.on('exit', () => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
const folder = join(root, 'project');
mkdirSync(folder);
const files = {
  'a source file of 5 MB': ['large.ts', (at) => `export const large${at} = (value: number) => value * ${at}; // large`],
  'a log of 50 MB': ['large.log', (at) => `12:00:${at % 60} [worker-${at % 8}] request ${at} was answered with 200`],
};
const sizes = { 'large.ts': 75_000, 'large.log': 900_000 };

for (const [what, [name, line]] of Object.entries(files)) {
  const path = join(folder, name);
  writeFileSync(path, Array.from({ length: sizes[name] }, (_, at) => line(at)).join('\n'));
  await leaveOpen(root, folder, path);
  const times = [];
  for (let round = 0; round < 5; round++) {
    const { started, ask, end } = await openOwnWindow(root);
    const drawn = await ask(
      (text) =>
        new Promise((resolve) => {
          const look = () => {
            if (document.querySelector('.view-lines')?.textContent.replaceAll('\u00a0', ' ').includes(text))
              requestAnimationFrame(() => setTimeout(() => resolve(Date.now())));
            else requestAnimationFrame(look);
          };
          look();
        }),
      line(0).slice(0, 20),
    );
    times.push(drawn - started);
    await end();
  }
  report(`${what}, from start to drawn text`, percentile(times, 0.5), 'ms');
}

const { ask, end } = await openOwnWindow(root);
const held = await ask(
  async (path) => {
    const { content } = await tarvik.readFile(path);
    const times = [];
    for (let round = 0; round < 5; round++) {
      const text = `${round}${content}`;
      const started = performance.now();
      const saved = tarvik.saveFile(path, text);
      times.push(performance.now() - started);
      if (!(await saved).ok) throw new Error('It was not saved.');
    }
    return times;
  },
  join(folder, 'large.ts'),
);
report('saving 5 MB holds the page for', percentile(held, 0.5), 'ms');
await end();
process.exit();
