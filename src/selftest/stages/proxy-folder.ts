import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { workflow } from '../workflow.ts';

/** What an earlier version kept under another name is there under this one, without the root that was made for it. */
export const proxyFolder = workflow('proxy folder', async ({ evaluate, problems, profile, focus }) => {
  await evaluate('proxy: the old folder was moved at launch', async () => ({}));
  if (problems.skipping) return {};
  const read = (name: string) => readFile(join(profile, 'proxy', name), 'utf8').catch(() => '');
  const [settings, root] = await Promise.all([read('settings.json'), read('tarvik-proxy.crt')]);
  const seen = {
    proxyOldGone: !existsSync(join(profile, 'glimmet')),
    proxyRulesKept: settings.includes('/smoke/old-project') && settings.includes('api.example.com'),
    proxyOldRootGone: !existsSync(join(profile, 'proxy/tarvik-glimmet.crt')),
    proxyNewRoot: root.includes('-----BEGIN CERTIFICATE-----'),
  };
  problems.unless(
    seen.proxyOldGone && seen.proxyRulesKept && seen.proxyOldRootGone,
    `the proxy's old folder was not moved as it should be: ${JSON.stringify(seen)}`,
  );
  problems.unless(
    seen.proxyNewRoot || !focus.covers('proxy: start from the panel'),
    'the proxy made no root of its own after the old one was dropped',
  );
  return seen;
});
