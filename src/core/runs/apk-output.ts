import { access, readdir, readFile, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isRecord } from '../../shared/is-record.ts';

interface Built {
  folder: string;
  at: number;
  applicationId: string;
  elements: { outputFile: string; abi: string | undefined }[];
}

/** The application that the newest build of a variant made for these architectures, by the build's own account. */
export async function apkOutput(
  moduleDirectory: string,
  variantName: string,
  abis: string[],
): Promise<{ apk: string; applicationId: string } | null> {
  const places = [
    join(moduleDirectory, 'build/outputs/apk'),
    join(moduleDirectory, 'build/intermediates/apk'),
    // A cross-platform app builds its native project beside it, not inside.
    join(moduleDirectory, '../../build', basename(moduleDirectory), 'outputs/apk'),
  ];
  const built = (await Promise.all(places.map((place) => builtIn(place, variantName)))).flat();
  for (const { folder, applicationId, elements } of built.sort((a, b) => b.at - a.at)) {
    // A device takes the first of its architectures that there is; else one that suits all.
    const wanted = [...abis, undefined].map((abi) => elements.find((element) => element.abi === abi));
    const element = wanted.find((found) => found !== undefined) ?? (abis.length === 0 ? elements[0] : undefined);
    const apk = element && join(folder, element.outputFile);
    if (
      apk &&
      (await access(apk).then(
        () => true,
        () => false,
      ))
    )
      return { apk, applicationId };
  }
  return null;
}

async function builtIn(place: string, variantName: string): Promise<Built[]> {
  const files = await readdir(place, { recursive: true }).catch((): string[] => []);
  const accounts = files.filter((file) => basename(file) === 'output-metadata.json');
  const read = await Promise.all(accounts.map((file) => readAccount(join(place, file), variantName)));
  return read.filter((built) => built !== null);
}

async function readAccount(path: string, variantName: string): Promise<Built | null> {
  try {
    const [text, { mtimeMs }] = await Promise.all([readFile(path, 'utf8'), stat(path)]);
    const account: unknown = JSON.parse(text);
    if (!isRecord(account) || account['variantName'] !== variantName) return null;
    const { applicationId, elements } = account;
    if (typeof applicationId !== 'string' || !Array.isArray(elements)) return null;
    return {
      folder: dirname(path),
      at: mtimeMs,
      applicationId,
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
