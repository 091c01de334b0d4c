/**
 * The parameters at the beginning of an H.264 stream. They say how many pictures a decoder may hold back to put them in
 * order; a screen is sent in order, and each picture is wanted at once.
 */
import { BitReader, BitWriter, escape, unescape } from './bits.ts';

const SPS = 7;
/** Profiles that say more about colours. */
const HIGH_PROFILES = [100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 139, 134, 135];
const EXTENDED_SAR = 255;

interface ParsedSps {
  profile: number;
  level: number;
  maxNumRefFrames: number;
  width: number;
  height: number;
  /** Null: it does not say, and a decoder has to expect the worst. */
  maxNumReorderFrames: number | null;
  rbsp: Uint8Array;
  /** Where in `rbsp`, in bits, it says whether there are hints on how to show the pictures, and which limits they keep. */
  vuiFlagAt: number;
  restrictionFlagAt: number | null;
  restriction: [number, number, number, number, number] | null;
}

/** Null: it is none, or cannot be read. */
export function parse(unit: Uint8Array): ParsedSps | null {
  if (unit.length < 4 || (unit[0]! & 31) !== SPS) return null;
  try {
    return read(unescape(unit.subarray(1)));
  } catch {
    return null;
  }
}

function read(rbsp: Uint8Array): ParsedSps {
  const from = new BitReader(rbsp);
  const profile = from.bits(8);
  from.bits(8);
  const level = from.bits(8);
  from.ue();
  if (HIGH_PROFILES.includes(profile)) skipColours(from);
  from.ue();
  const orderType = from.ue();
  if (orderType === 0) from.ue();
  else if (orderType === 1) {
    from.bit();
    from.se();
    from.se();
    for (let left = from.ue(); left > 0; left--) from.se();
  }
  const maxNumRefFrames = from.ue();
  from.bit();
  const width = (from.ue() + 1) * 16;
  const heightUnits = from.ue() + 1;
  const framesOnly = from.bit();
  const height = heightUnits * 16 * (2 - framesOnly);
  if (!framesOnly) from.bit();
  from.bit();
  if (from.bit()) for (let side = 0; side < 4; side++) from.ue();

  const vuiFlagAt = from.at;
  const facts = { profile, level, maxNumRefFrames, width, height, rbsp, vuiFlagAt };
  if (!from.bit()) return { ...facts, maxNumReorderFrames: null, restrictionFlagAt: null, restriction: null };
  skipVui(from);
  const restrictionFlagAt = from.at;
  if (!from.bit()) return { ...facts, maxNumReorderFrames: null, restrictionFlagAt, restriction: null };
  const restriction: ParsedSps['restriction'] = [from.bit(), from.ue(), from.ue(), from.ue(), from.ue()];
  return { ...facts, maxNumReorderFrames: from.ue(), restrictionFlagAt, restriction };
}

function skipColours(from: BitReader): void {
  const chroma = from.ue();
  if (chroma === 3) from.bit();
  from.ue();
  from.ue();
  from.bit();
  if (!from.bit()) return;
  for (let list = 0; list < (chroma === 3 ? 12 : 8); list++) if (from.bit()) skipScalingList(from, list < 6 ? 16 : 64);
}

function skipScalingList(from: BitReader, size: number): void {
  let [last, next] = [8, 8];
  for (let entry = 0; entry < size; entry++) {
    if (next !== 0) next = (last + from.se() + 256) % 256;
    if (next !== 0) last = next;
  }
}

/** Up to the limits that the stream keeps. */
function skipVui(from: BitReader): void {
  if (from.bit() && from.bits(8) === EXTENDED_SAR) from.bits(32);
  if (from.bit()) from.bit();
  if (from.bit()) {
    from.bits(4);
    if (from.bit()) from.bits(24);
  }
  if (from.bit()) {
    from.ue();
    from.ue();
  }
  if (from.bit()) {
    from.bits(32);
    from.bits(32);
    from.bit();
  }
  const buffers = [skipBuffer(from), skipBuffer(from)];
  if (buffers.includes(true)) from.bit();
  from.bit();
}

function skipBuffer(from: BitReader): boolean {
  if (!from.bit()) return false;
  const schedules = from.ue() + 1;
  from.bits(8);
  for (let schedule = 0; schedule < schedules; schedule++) {
    from.ue();
    from.ue();
    from.bit();
  }
  from.bits(20);
  return true;
}

/** The same unit, with the promise that no picture has to wait for another; itself when it says so already. */
export function withoutReordering(unit: Uint8Array): Uint8Array {
  const sps = parse(unit);
  if (!sps || sps.maxNumReorderFrames === 0) return unit;
  const from = new BitReader(sps.rbsp);
  const to = new BitWriter();
  while (from.at < (sps.restrictionFlagAt ?? sps.vuiFlagAt)) to.bit(from.bit());
  if (sps.restrictionFlagAt === null) {
    to.bit(1);
    to.bits(0, 8);
  }
  to.bit(1);
  const [overEdges, ...limits] = sps.restriction ?? [1, 2, 1, 16, 16];
  to.bit(overEdges!);
  for (const limit of limits) to.ue(limit);
  to.ue(0);
  to.ue(Math.max(1, sps.maxNumRefFrames));
  const payload = escape(to.finish());
  const rewritten = new Uint8Array(payload.length + 1);
  rewritten[0] = unit[0]!;
  rewritten.set(payload, 1);
  return rewritten;
}

/** What a decoder is configured with, as "avc1.42c01f". */
export function codecFromSps(unit: Uint8Array): string | null {
  if (unit.length < 4) return null;
  return `avc1.${[...unit.subarray(1, 4)].map((byte) => byte.toString(16).padStart(2, '0')).join('')}`;
}
