/** How round the corners of Apple screens are, in their own pixels: short side, long side, radius. */
const SCREENS: readonly (readonly [number, number, number])[] = [
  [640, 1136, 0],
  [750, 1334, 0],
  [1080, 1920, 0],
  [1242, 2208, 0],
  [1536, 2048, 0],
  [1620, 2160, 0],
  [1668, 2224, 0],
  [1125, 2436, 117],
  [1242, 2688, 117],
  [828, 1792, 83],
  [1080, 2340, 132],
  [1170, 2532, 142],
  [1284, 2778, 160],
  [1179, 2556, 165],
  [1290, 2796, 165],
  [1206, 2622, 186],
  [1320, 2868, 186],
  [1260, 2736, 195],
  [1640, 2360, 38],
  [1668, 2388, 38],
  [2048, 2732, 38],
  [1488, 2266, 43],
  [1668, 2420, 62],
  [2064, 2752, 62],
];
/** Of one size with others, and rounder. */
const ROUNDER = { name: /^iPad \((?:10th generation|A16)\)/, short: 1640, long: 2360, radius: 44 };
/** Two pictures whose proportions differ less are of one screen, sent at another size. */
const SAME_SHAPE = 0.0015;

export function cornerRadius(width: number, height: number, name = ''): number {
  const [short, long] = [Math.min(width, height), Math.max(width, height)];
  if (short <= 0) return 0;
  if (short === ROUNDER.short && long === ROUNDER.long && ROUNDER.name.test(name)) return ROUNDER.radius;
  const known = SCREENS.find((screen) => screen[0] === short && screen[1] === long);
  if (known) return known[2];
  const ratio = long / short;
  const difference = (screen: (typeof SCREENS)[number]) => Math.abs(screen[1] / screen[0] - ratio);
  const nearest = SCREENS.reduce((best, screen) => (difference(screen) < difference(best) ? screen : best));
  if (difference(nearest) < SAME_SHAPE) return (nearest[2] * short) / nearest[0];
  if (ratio > 1.9) return 0.13 * short;
  return ratio > 1.7 ? 0 : 0.022 * short;
}

/** As a style that holds at whatever size the screen is shown; null for square corners. */
export function cornerStyle(width: number, height: number, name?: string): string | null {
  const radius = cornerRadius(width, height, name);
  const share = (side: number) => `${Number(((radius / side) * 100).toFixed(2))}%`;
  return radius > 0 ? `${share(width)} / ${share(height)}` : null;
}
