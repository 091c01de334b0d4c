import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isRecord } from '../../shared/is-record.ts';

/** An app as its build describes it: certain, whatever the scripts say. */
export interface BuiltApp {
  variantName: string;
  applicationId: string;
  folder: string;
  at: number;
  elements: { outputFile: string; abi: string | undefined }[];
}

/** What builds have left of a module, the newest first. */
export async function builtApps(moduleDirectory: string): Promise<BuiltApp[]> {
  const places = [
    join(moduleDirectory, 'build/outputs/apk'),
    join(moduleDirectory, 'build/intermediates/apk'),
    // A cross-platform app builds its native project beside it, not inside.
    join(moduleDirectory, '../../build', basename(moduleDirectory), 'outputs/apk'),
  ];
  const built = (await Promise.all(places.map(builtIn))).flat();
  return built.sort((a, b) => b.at - a.at);
}

async function builtIn(place: string): Promise<BuiltApp[]> {
  const files = await readdir(place, { recursive: true }).catch((): string[] => []);
  const accounts = files.filter((file) => basename(file) === 'output-metadata.json');
  const read = await Promise.all(accounts.map((file) => readAccount(join(place, file))));
  return read.filter((built) => built !== null);
}

async function readAccount(path: string): Promise<BuiltApp | null> {
  try {
    const [text, { mtimeMs }] = await Promise.all([readFile(path, 'utf8'), stat(path)]);
    const account: unknown = JSON.parse(text);
    if (!isRecord(account)) return null;
    const { variantName, applicationId, elements } = account;
    if (typeof variantName !== 'string' || typeof applicationId !== 'string' || !Array.isArray(elements)) return null;
    return {
      variantName,
      applicationId,
      folder: dirname(path),
      at: mtimeMs,
      elements: elements.map(({ outputFile, filters = [] }) => ({
        outputFile: String(outputFile),
        abi: filters.find((filter: { filterType?: string }) => filter.filterType === 'ABI')?.value,
      })),
    };
  } catch {
    // A build that runs just now writes it anew.
    return null;
  }
}
