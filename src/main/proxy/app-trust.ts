/** Whether an Android project's debug build believes certificates that a person has installed. */
import { join } from 'node:path';
import type { AppTrust } from '../../shared/proxy.ts';

type Read = (path: string) => Promise<string | null>;

const withoutXmlComments = (text: string) => text.replace(/<!--[\s\S]*?(?:-->|$)/g, '');

const networkConfigName = (manifest: string | null): string | undefined =>
  /android:networkSecurityConfig\s*=\s*"@xml\/([^"]+)"/.exec(withoutXmlComments(manifest ?? ''))?.[1];

const trustsUserCertificates = (config: string): boolean =>
  /<certificates\b[^>]*\bsrc\s*=\s*["']user["']/.test(withoutXmlComments(config));

function includedModules(settings: string): string[] {
  const lines = settings.split('\n').filter((line) => /^\s*include\b/.test(line));
  const names = lines.flatMap((line) => [...line.matchAll(/["']:?([^"']+)["']/g)].map((match) => match[1]!));
  return names.map((name) => name.replaceAll(':', '/'));
}

/** Null: there is no app with a manifest. Paths are seen from the project. */
export async function androidAppTrust(read: Read): Promise<AppTrust | null> {
  const modules = new Set<string>();
  for (const folder of ['', 'android']) {
    for (const name of ['settings.gradle.kts', 'settings.gradle']) {
      for (const module of includedModules((await read(join(folder, name))) ?? '')) modules.add(join(folder, module));
    }
    modules.add(join(folder, 'app'));
  }
  for (const module of modules) {
    const script = (await read(join(module, 'build.gradle.kts'))) ?? (await read(join(module, 'build.gradle'))) ?? '';
    if (!/com\.android\.application|android\.application|androidApplication/.test(script)) continue;
    for (const set of ['main', 'androidMain']) {
      const manifest = join(module, 'src', set, 'AndroidManifest.xml');
      const text = await read(manifest);
      if (text === null) continue;
      const debug = await read(join(module, 'src/debug/AndroidManifest.xml'));
      const name = networkConfigName(debug) ?? networkConfigName(text);
      if (name === undefined) return { state: 'missing', manifest };
      for (const place of ['debug', set]) {
        const config = join(module, 'src', place, 'res/xml', `${name}.xml`);
        const found = await read(config);
        if (found !== null) return { state: trustsUserCertificates(found) ? 'user' : 'system', manifest, config };
      }
      return { state: 'system', manifest };
    }
  }
  return null;
}
