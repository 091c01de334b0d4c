import { loadSharp } from '../../desktop/load-sharp.ts';

/** Scales a picture down until its longer side has at most so many pixels; a smaller one stays as it is. */
export async function shrinkPng(png: Buffer, longestSide: number): Promise<Buffer> {
  // Loaded with the first picture: it is large.
  const sharp = await loadSharp();
  const { width, height } = await sharp(png).metadata();
  if (Math.max(width, height) <= longestSide) return png;
  return sharp(png).resize({ width: longestSide, height: longestSide, fit: 'inside' }).png().toBuffer();
}
