/** Builds what is stale: the core, the main process with its hosts, the bridge and the page. */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { targets } from './targets.js';

const { values } = parseArgs({ options: { force: { type: 'boolean' }, only: { type: 'string', multiple: true } } });

/** What a target is made from, as one short text that changes with any of it. */
function fingerprint(rooms) {
  const hash = createHash('sha256');
  const visit = (path) => {
    for (const entry of readdirSync(path, { withFileTypes: true })) {
      const at = join(path, entry.name);
      if (entry.isDirectory()) visit(at);
      else if (!/\.test\.\w+$/.test(entry.name)) hash.update(at).update(readFileSync(at));
    }
  };
  for (const room of rooms) if (existsSync(join('src', room))) visit(join('src', room));
  for (const file of ['package-lock.json', 'scripts/targets.js']) hash.update(readFileSync(file));
  return hash.digest('hex');
}

async function build(name, { rooms, folder, build }) {
  const stamp = join('out', `.${name}`);
  const now = fingerprint(rooms);
  if (!values.force && existsSync(folder) && existsSync(stamp) && readFileSync(stamp, 'utf8') === now) return;
  rmSync(stamp, { force: true });
  console.log(`Building the ${name}…`);
  await build(folder);
  writeFileSync(stamp, now);
}

const began = new Date();
mkdirSync('out', { recursive: true });
const chosen = Object.entries(targets).filter(([name]) => !values.only || values.only.includes(name));
await Promise.all(chosen.map(([name, target]) => build(name, target)));
if (!values.only) {
  // `start` need not ask here while nothing is newer. What was changed meanwhile is.
  writeFileSync('out/.fresh', '');
  utimesSync('out/.fresh', began, began);
}
