/** The small pictures of the agents' menu: a glyph for each state, and the program's own icon. */
import { loadSharp } from '../../desktop/load-sharp.ts';
import type { AgentActivity } from '../../shared/agent-worktrees.ts';

const SIDE = 32;
/** Readable on light menus and on dark ones; nobody tells us which it is. */
const GREY = 0x8c;

/** How far a point lies outside a shape, in sixteenths of the side; negative inside. */
type Shape = (distance: number) => number;
const dot =
  (radius: number): Shape =>
  (distance) =>
    distance - radius;
const ring =
  (radius: number, width: number): Shape =>
  (distance) =>
    Math.abs(distance - radius) - width / 2;

const SHAPES: Record<AgentActivity, { shape: Shape; opacity?: number }> = {
  asking: { shape: (distance) => Math.min(dot(2.6)(distance), ring(5, 1.3)(distance)) },
  working: { shape: dot(3.5) },
  idle: { shape: ring(3.2, 1.3) },
  starting: { shape: ring(3.2, 1.3), opacity: 0.45 },
};

function statusMask(state: AgentActivity): Uint8Array {
  const { shape, opacity = 1 } = SHAPES[state];
  const unit = SIDE / 16;
  return Uint8Array.from({ length: SIDE * SIDE }, (_, at) => {
    const [x, y] = [(at % SIDE) + 0.5 - SIDE / 2, Math.floor(at / SIDE) + 0.5 - SIDE / 2];
    const covered = Math.min(Math.max(0.5 - shape(Math.hypot(x, y) / unit) * unit, 0), 1);
    return Math.round(covered * 255 * opacity);
  });
}

export async function statusGlyphs(): Promise<Record<AgentActivity, Buffer>> {
  const sharp = await loadSharp();
  const states = Object.keys(SHAPES) as AgentActivity[];
  const pictures = states.map((state) => {
    const pixels = Buffer.from([...statusMask(state)].flatMap((alpha) => [GREY, GREY, GREY, alpha]));
    return sharp(pixels, { raw: { width: SIDE, height: SIDE, channels: 4 } })
      .png()
      .toBuffer();
  });
  const drawn = await Promise.all(pictures);
  return Object.fromEntries(states.map((state, at) => [state, drawn[at]])) as Record<AgentActivity, Buffer>;
}

const MARK = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 96">
  <rect width="96" height="96" rx="22" fill="#18191c"/>
  <rect x="12" y="22" width="72" height="14" rx="5" fill="#e2e4e8"/>
  <rect x="12" y="41" width="20" height="20" rx="5" fill="#e2e4e8" opacity=".32"/>
  <rect x="37" y="41" width="22" height="33" rx="5" fill="#6582da"/>
  <rect x="64" y="41" width="20" height="20" rx="5" fill="#e2e4e8" opacity=".32"/>
</svg>`;

/** The icon in the sizes that panels have, as they want its pixels: alpha first. */
export async function statusIcons(): Promise<[width: number, height: number, pixels: Buffer][]> {
  const sharp = await loadSharp();
  return Promise.all(
    [24, 48].map(async (side): Promise<[number, number, Buffer]> => {
      const pixels = await sharp(Buffer.from(MARK)).resize(side).ensureAlpha().raw().toBuffer();
      for (let at = 0; at < pixels.length; at += 4) pixels.writeUInt32BE(turned(pixels.readUInt32BE(at)), at);
      return [side, side, pixels];
    }),
  );
}

const turned = (rgba: number) => ((rgba >>> 8) | (rgba << 24)) >>> 0;
