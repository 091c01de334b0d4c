/** What a build is made with (see scripts/targets.js); empty in one that anybody makes from the sources. */
declare const BUILD_SETTINGS: { feed: string; build: string; telemetry: string };

export const buildSettings =
  typeof BUILD_SETTINGS === 'undefined' ? { feed: '', build: '', telemetry: '' } : BUILD_SETTINGS;

/** Where updates come from: an address of the environment counts before the build's own. */
export function updateFeed(environment: NodeJS.ProcessEnv = process.env): string | null {
  return (environment['TARVIK_UPDATE_URL'] || buildSettings.feed).replace(/\/+$/, '') || null;
}
