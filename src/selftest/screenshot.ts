import { writeFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { PageDriver } from '../desktop/driver.ts';
import { git } from './git.ts';
import { scriptOf } from './hand.ts';
import { clearScene, type Scene, setScene } from './scene.ts';

const LOAD_LIMIT_MS = 30_000;

/** Sets the scene that the environment names and writes it to a PNG file. Rejects when there is no picture. */
export async function takeScreenshot(page: PageDriver, file: string, env: NodeJS.ProcessEnv): Promise<void> {
  const lost = page.gone.then((reason) => Promise.reject(new Error(`The page went away (${reason}).`)));
  await Promise.race([draw(page, file, env), lost]);
  console.log(`Screenshot written to ${file}`);
}

async function draw(page: PageDriver, file: string, env: NodeJS.ProcessEnv): Promise<void> {
  const loaded = await Promise.race([page.loaded.then(() => true), sleep(LOAD_LIMIT_MS, false, { ref: false })]);
  if (!loaded) throw new Error('The page did not load within 30 s.');
  await sleep(1_200);
  if (env.TARVIK_SHOT_WIDTH) await page.setWidth(Number(env.TARVIK_SHOT_WIDTH));
  const folder = env.TARVIK_SHOT_FOLDER;
  if (folder === undefined) return capture(page, file, env);
  const scene = sceneOf(folder, env);
  const staged = () => git(folder, 'diff', '--cached', '--raw', '--no-abbrev');
  const before = await staged();
  try {
    await inScene(page, setScene, scene);
    await capture(page, file, env);
  } finally {
    await inScene(page, clearScene, scene);
    // Git is still at it when the page has asked.
    for (let tries = 0; tries < 80 && (await staged()) !== before; tries++) await sleep(250);
  }
}

async function capture(page: PageDriver, file: string, env: NodeJS.ProcessEnv): Promise<void> {
  if (env.TARVIK_SHOT_POPUP === 'suggest') await typeForSuggestions(page, env.TARVIK_SHOT_TYPE ?? 'con');
  await page.focus();
  await sleep(300);
  await writeFile(file, await page.picture());
}

function sceneOf(folder: string, env: NodeJS.ProcessEnv): Scene {
  return {
    folder,
    file: env.TARVIK_SHOT_FILE,
    tool: env.TARVIK_SHOT_TOOL,
    find: env.TARVIK_SHOT_FIND,
    worktrees: env.TARVIK_SHOT_WORKTREES,
    skin: env.TARVIK_SHOT_SKIN,
    popup: env.TARVIK_SHOT_POPUP,
    query: env.TARVIK_SHOT_QUERY,
  };
}

/** A scene that fails half-way is drawn all the same: the picture tells more than its absence. */
async function inScene(page: PageDriver, act: typeof setScene, scene: Scene): Promise<void> {
  const stop = page.onError((message) => console.error(`Renderer: ${message}`));
  try {
    await page.run(scriptOf(act, scene));
  } catch (error) {
    console.error(`Shot script failed: ${error instanceof Error ? error.message : error}`);
  } finally {
    stop();
  }
}

/** The code editor takes text only from the keyboard, not from events that a script makes. */
async function typeForSuggestions(page: PageDriver, text: string): Promise<void> {
  await page.focus();
  await sleep(400);
  for (const character of text) {
    await page.type(character);
    await sleep(90);
  }
  await page.run(scriptOf((hand) => hand.until(() => hand.find('.suggest-widget.visible'), 40, 100).then(Boolean)));
  await sleep(400);
}
