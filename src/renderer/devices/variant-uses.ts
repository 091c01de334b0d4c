/** How often each build variant was picked by hand, folder by folder: the menu lists the usual ones first. */
import type { VariantInfo } from '../../shared/devices.ts';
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
  return titles.map((title) => ({ title, variants: found.filter((variant) => titleOf(variant) === title) }));
}

/** Whether a variant has every word of a query in one of its names. */
function variantMatches(variant: VariantInfo, query: string): boolean {
  const { name, module, scheme, flavor, buildType, configuration } = variant;
  const text = [name, module, scheme, flavor, buildType, configuration].filter(Boolean).join(' ').toLowerCase();
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word));
}

/** What the toolbar calls it. */
export const variantLabel = ({ name, scheme, configuration = '' }: VariantInfo): string =>
  scheme === undefined ? name : `${scheme} / ${configuration}`;

/** What tells it from others of its name or group. */
export function variantDetail({ configuration, flavor, buildType = '' }: VariantInfo): string {
  return configuration ?? (flavor === undefined ? buildType : `${flavor} · ${buildType}`);
}
