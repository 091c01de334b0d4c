import { resolve } from 'node:path';
import { CannotStart } from '../desktop/cannot-start.ts';
import { Desktop } from '../desktop/desktop.ts';
import { nameProcess } from '../hosts/process-name.ts';
import packageFacts from '../../package.json' with { type: 'json' };
import { WindowSketch } from './frame/window-sketch.ts';
import { whereaboutsOf } from './folder/repository-of.ts';
import { applyLoginEnvironment } from './login/login-environment.ts';
import { BRIDGE_SCRIPT, PAGES } from './places.ts';
import { adoptProfile } from './profile/adopt-profile.ts';
import { borrowProfile } from './profile/borrowed-profile.ts';
import { Theme } from './theme/theme.ts';

nameProcess('tarvik');
const desktop = new Desktop({
  name: 'Tarvik',
  version: packageFacts.version,
  pages: PAGES,
  script: BRIDGE_SCRIPT,
  // The page's tones "frame" and "surface" in each theme.
  ground: { dark: '#090a0b', light: '#eef0f3' },
  sections: { dark: '#18191c', light: '#fcfcfd' },
  unseen: process.env.TARVIK_SMOKE === '1' || process.env.TARVIK_SHOT !== undefined,
  policy: (media) => ({
    'default-src': "'none'",
    'script-src': "'self'",
    'font-src': "'self'",
    'style-src': "'self' 'unsafe-inline'",
    'img-src': `'self' data: ${media} https://avatars.githubusercontent.com`,
    'media-src': media,
    'connect-src': "'self'",
    'worker-src': "'self' blob:",
  }),
});
const { folders } = desktop;
// Programs that stand in other folders are told of places in it.
folders.profile = resolve(process.env.TARVIK_USER_DATA || adoptProfile(folders.data, folders.profile));
if (process.env.TARVIK_SHOT !== undefined) {
  folders.profile = borrowProfile(folders.profile, process.env.TARVIK_SHOT_THEME);
}

// What one service did not foresee must not take everybody's work with it.
process.on('uncaughtException', (error) => console.error('Tarvik met an error that nothing was ready for:', error));

/** A browser takes longest to be there: it starts before the services are even read. */
async function begin(): Promise<void> {
  const theme = new Theme(desktop);
  const sketch = new WindowSketch(desktop);
  const folder = process.argv[2];
  const findProject = async () => {
    if (folder) desktop.wanted = await whereaboutsOf(folder);
  };
  await Promise.all([theme.restore(), sketch.restore(folder), findProject()]);
  await desktop.start();
  desktop.launch();
  const login = applyLoginEnvironment();
  const { start } = await import('./start.ts');
  await start(desktop, { theme, sketch }, login, folder);
}

begin().catch((error) => {
  // A start that was broken off has not failed.
  if (desktop.quitting) return;
  console.error('Tarvik failed to start:', error instanceof CannotStart ? error.message : error);
  void desktop.exit(1);
});
