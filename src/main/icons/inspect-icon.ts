/** Makes a small square of a project's picture, and tells whether it brings a ground of its own. */
import { loadSharp } from '../../desktop/load-sharp.ts';
import type { Ink } from '../../shared/worktrees.ts';

const ICON_PIXELS = 64;
const WORKING_PIXELS = 256;
/** A larger picture is no icon, and may be one that somebody made to fill the memory. */
const MOST_PIXELS = 8192 * 8192;
/** From here on a pixel counts as painted, and as part of a ground. */
const PAINTED = 16;
const OPAQUE = 32;
/** How much (0 to 255) of any colour has at most what nobody sees on the dark panel, and at least on the light one. */
const DARK = 70;
const LIGHT = 215;
/** Which share of a picture may be of another brightness and is too little to know it by. */
const TRACES = 0.05;

export type InspectedIcon = { png: Buffer; background: boolean; ink?: Ink };

/** Null: no picture, or nothing in it can be seen. */
export async function inspectIcon(bytes: Buffer): Promise<InspectedIcon | null> {
  // Loaded with the first picture: it is large.
  const sharp = await loadSharp();
  const source = await decodable(bytes);
  if (source === null) return null;
  const decoded = sharp(source.data, { limitInputPixels: MOST_PIXELS, ...(source.raw && { raw: source.raw }) })
    .toColourspace('srgb')
    .ensureAlpha()
    .resize({ width: WORKING_PIXELS, height: WORKING_PIXELS, fit: 'inside', withoutEnlargement: true });
  const { data, info } = await decoded.raw().toBuffer({ resolveWithObject: true });
  const { width, height, channels } = info;
  const alpha = (x: number, y: number) => data[(y * width + x) * channels + channels - 1] ?? 0;

  let [left, right, top, bottom] = [width, -1, height, -1];
  let [painted, dark, light] = [0, 0, 0];
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (alpha(x, y) <= PAINTED) continue;
      const at = (y * width + x) * channels;
      const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
      painted++;
      if (Math.max(red, green, blue) <= DARK) dark++;
      if (Math.min(red, green, blue) >= LIGHT) light++;
      if (x < left) left = x;
      if (x > right) right = x;
      if (y < top) top = y;
      bottom = y;
    }
  }
  if (right === -1) return null;

  const [inX, inY] = [Math.round(width * 0.12), Math.round(height * 0.12)];
  const [midX, midY] = [Math.floor(width / 2), Math.floor(height / 2)];
  const edges = [alpha(midX, inY), alpha(midX, height - 1 - inY), alpha(inX, midY), alpha(width - 1 - inX, midY)];

  const side = Math.max(right - left, bottom - top) + 1;
  const start = (from: number, to: number, whole: number) =>
    Math.max(0, Math.min(Math.round((from + to + 1 - side) / 2), whole - side));
  const icon = sharp(data, { raw: { width, height, channels } });
  let iconWidth = width;
  if (side < Math.max(width, height)) {
    iconWidth = Math.min(side, width);
    icon.extract({
      left: start(left, right, width),
      top: start(top, bottom, height),
      width: iconWidth,
      height: Math.min(side, height),
    });
  }
  if (iconWidth > ICON_PIXELS) icon.resize({ width: ICON_PIXELS });
  const isMost = (count: number) => count >= painted * (1 - TRACES);
  const ink = isMost(dark) ? 'dark' : isMost(light) ? 'light' : undefined;
  return { png: await icon.png().toBuffer(), background: edges.filter((value) => value > OPAQUE).length >= 3, ink };
}

type Picture = { data: Buffer; raw?: { width: number; height: number; channels: 4 } };

/** Icons of Windows and macOS hold one picture in several sizes: the largest. Anything else stays as it is. */
async function decodable(bytes: Buffer): Promise<Picture | null> {
  if (bytes.toString('latin1', 0, 4) === 'icns') {
    const data = largestOfIcns(bytes);
    return data && { data };
  }
  if (bytes.readUInt32LE(0) !== 0x00_01_00_00) return { data: bytes };
  const alone = largestOfIco(bytes);
  if (!alone) return null;
  const { default: decodeIco } = await import('decode-ico');
  const [largest] = decodeIco(alone);
  if (!largest) return null;
  const { data, width, height } = largest;
  const pixels = Buffer.from(data.buffer, data.byteOffset, data.byteLength);
  return largest.type === 'png' ? { data: pixels } : { data: pixels, raw: { width, height, channels: 4 } };
}

/**
 * The same with nothing but its largest picture: reading one takes its time, and a list may name it ten thousand times.
 * One that is no PNG has 256 pixels a side at most, and its mask below it.
 */
function largestOfIco(bytes: Buffer): Buffer | null {
  const places = Array.from({ length: bytes.readUInt16LE(4) }, (_, at) => 6 + 16 * at).filter(
    (at) => at + 16 <= bytes.length,
  );
  const side = (at: number) => bytes[at] || 256;
  const [largest] = places.sort((a, b) => side(b) - side(a));
  if (largest === undefined) return null;
  const start = bytes.readUInt32LE(largest + 12);
  const picture = bytes.subarray(start, start + bytes.readUInt32LE(largest + 8));
  if (picture.length < 40) return null;
  const isPng = picture.readUInt32BE(0) === 0x89_50_4e_47;
  if (!isPng && (picture.readUInt32LE(4) > 256 || picture.readUInt32LE(8) > 512)) return null;
  const head = Buffer.concat([Buffer.from([0, 0, 1, 0, 1, 0]), bytes.subarray(largest, largest + 16)]);
  head.writeUInt32LE(head.length, 18);
  return Buffer.concat([head, picture]);
}

/** A list of kinds, lengths and pictures. Old kinds without PNG are passed over: every icon of today has one. */
function largestOfIcns(bytes: Buffer): Buffer | null {
  let largest: Buffer | null = null;
  let most = 0;
  for (let at = 8; at + 8 <= bytes.length;) {
    const length = bytes.readUInt32BE(at + 4);
    // A broken list would lead round for ever.
    if (length < 8) break;
    const picture = bytes.subarray(at + 8, at + length);
    const isPng = picture.length > 24 && picture.readUInt32BE(0) === 0x89_50_4e_47;
    if (isPng && picture.readUInt32BE(16) > most) [largest, most] = [picture, picture.readUInt32BE(16)];
    at += length;
  }
  return largest;
}
