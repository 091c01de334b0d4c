/** How often each build variant was picked by hand, folder by folder: the menu lists the usual ones first. */
import type { VariantInfo } from '../../shared/devices.ts';
import { hasWords } from '../search/has-words.ts';
import { isRecord, readJson, writeText } from '../state/storage.ts';

export type Uses = Readonly<Record<string, number>>;

const KEY = 'tarvik.variantUses';
const MAX_VARIANT_USES = 50;

export function readVariantUses(): Record<string, Uses> {
  const stored = readJson(KEY);
  const folders = isRecord(stored) ? Object.entries(stored) : [];
  return Object.fromEntries(
    folders.map(([root, uses]) => [
      root,
      Object.fromEntries(
        Object.entries(isRecord(uses) ? uses : {}).filter((use): use is [string, number] => Number.isFinite(use[1])),
      ),
    ]),
  );
}

export function writeVariantUses(uses: Record<string, Uses>): void {
  writeText(KEY, JSON.stringify(uses));
}

export function countUse(uses: Uses, variantId: string): Uses {
  const counted = { ...uses, [variantId]: (uses[variantId] ?? 0) + 1 };
  const most = Object.entries(counted).sort(([, a], [, b]) => b - a);
  const [kept, cut] = [most.slice(0, MAX_VARIANT_USES), most.slice(MAX_VARIANT_USES)];
  // The one just picked stays, else a new one could never become usual.
  const picked = cut.find(([id]) => id === variantId);
  return Object.fromEntries(picked ? [...kept.slice(0, -1), picked] : kept);
}

/** The menu's groups for a query, the most used variant first and its group with it. */
export function variantGroups(variants: readonly VariantInfo[], uses: Uses, query: string) {
  const found = variants
    .filter((variant) => variantMatches(variant, query))
    .sort((a, b) => (uses[b.id] ?? 0) - (uses[a.id] ?? 0));
  const titleOf = (variant: VariantInfo) => variant.module ?? variant.scheme ?? variant.providerLabel;
  const titles = [...new Set(found.map(titleOf))];
  return titles.map((title) => ({ title, rows: found.filter((variant) => titleOf(variant) === title) }));
}

function variantMatches(variant: VariantInfo, query: string): boolean {
  const { name, module, scheme, flavor, buildType, configuration } = variant;
  return hasWords([name, module, scheme, flavor, buildType, configuration].filter(Boolean).join(' '), query);
}

/** The one that is built of these: the chosen one, else a sensible one. */
export const variantOf = (variants: readonly VariantInfo[], chosen: string | null): VariantInfo | null =>
  variants.find(({ id }) => id === chosen) ?? variants.find(({ runnable }) => runnable) ?? variants[0] ?? null;

/** What the toolbar calls it; with its module where another one has an app of the same name. */
export function variantLabel(variant: VariantInfo, variants: readonly VariantInfo[]): string {
  const { name, module, scheme, configuration = '' } = variant;
  if (scheme !== undefined) return `${scheme} / ${configuration}`;
  const isShared = variants.some((other) => other.runnable && other.name === name && other.module !== module);
  return isShared && module !== undefined ? `${module}: ${name}` : name;
}

/** What tells it from others of its name or group. */
export function variantDetail({ configuration, flavor, buildType = '' }: VariantInfo): string {
  return configuration ?? (flavor === undefined ? buildType : `${flavor} · ${buildType}`);
}
