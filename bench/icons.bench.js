/** How long the icons of sixteen open projects take, and whether finding them holds up the main process. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { report } from './figures.js';
import { loadedAll, loopDelay, openProgram, WATCH_LOOP } from './program.js';

const { page, root, pid, end } = await openProgram({ preload: WATCH_LOOP });
const picture = await sharp({ create: { width: 1024, height: 1024, channels: 4, background: '#36c' } })
  .png()
  .toBuffer();
const projects = Array.from({ length: 16 }, (_, at) => join(root, `project-${at}`));
for (const project of projects) {
  // The icon lies in the last place where one looks, behind folders that have none.
  for (let at = 0; at < 400; at++) mkdirSync(join(project, `module-${at % 20}`, `part-${at}`), { recursive: true });
  mkdirSync(join(project, 'module-3/app/images'), { recursive: true });
  writeFileSync(join(project, 'module-3/app/index.html'), '<link rel="icon" href="images/a.png">');
  writeFileSync(join(project, 'module-3/app/images/a.png'), picture);
}
await loadedAll(page);

const look = () =>
  page.evaluate(async (projects) => {
    const started = performance.now();
    const icons = await tarvik.worktrees.icons(projects);
    if (!icons.every(Boolean)) throw new Error('A project has no icon.');
    return performance.now() - started;
  }, projects);
await loopDelay(pid);
report('icons of 16 projects, cold', await look(), 'ms');
report('  longest hold of the main loop meanwhile', (await loopDelay(pid)).max, 'ms');
report('the same again', await look(), 'ms');
await end();
