import { access } from 'node:fs/promises';
import { join } from 'node:path';
import { builtApps } from '../workspace/built-apps.ts';

/** The application that the newest build of a variant made for these architectures, by the build's own account. */
export async function apkOutput(
  moduleDirectory: string,
  variantName: string,
  abis: string[],
): Promise<{ apk: string; applicationId: string } | null> {
  const built = (await builtApps(moduleDirectory)).filter((app) => app.variantName === variantName);
  for (const { folder, applicationId, elements } of built) {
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
