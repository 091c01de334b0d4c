import address from 'virtual:box-font';
import { BOX_RANGES } from './box-glyphs.ts';
import { BOX_FONT_FAMILY } from './text.ts';

/** Never fails: without the font, lines are drawn by the next fonts of the terminal's list. */
export async function installBoxFont(fonts: FontFaceSet = document.fonts): Promise<void> {
  try {
    const hex = (code: number) => code.toString(16).toUpperCase();
    const unicodeRange = BOX_RANGES.map(([first, last]) => `U+${hex(first)}-${hex(last)}`).join(', ');
    const face = new FontFace(BOX_FONT_FAMILY, `url(${address})`, { unicodeRange });
    fonts.add(await face.load());
  } catch (error) {
    console.error('Box drawing font', error);
  }
}
