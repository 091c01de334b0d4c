/** How often each build variant was picked by hand, folder by folder: the menu lists the usual ones first. */
import type { VariantInfo } from '../../shared/devices.ts';
import { isRecord, readJson, writeText } from './storage.ts';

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
  return Object.fromEntries(most.slice(0, MAX_VARIANT_USES));
}

export function byUse(variants: readonly VariantInfo[], uses: Uses): VariantInfo[] {
  return variants.toSorted((a, b) => (uses[b.id] ?? 0) - (uses[a.id] ?? 0));
}

/** Whether a variant has every word of a query in one of its names. */
export function variantMatches(variant: VariantInfo, query: string): boolean {
  const { name, module, scheme, flavor, buildType, configuration } = variant;
  const text = [name, module, scheme, flavor, buildType, configuration].filter(Boolean).join(' ').toLowerCase();
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word));
}
