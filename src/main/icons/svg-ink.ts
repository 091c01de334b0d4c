/**
 * An SVG that leaves its colour to the page is black as a picture, and unseen on the dark panel. It gets the panel's text
 * colours instead; a picture follows the theme of the place where it is shown.
 */
import { tags } from './markup.ts';

/** The page's `--text` in the light and the dark theme. */
const INK = ':root{color:#34373d}@media (prefers-color-scheme:dark){:root{color:#c5c8ce}}';

const NAMES_COLOUR = /(?:fill|stroke|color)\s{0,9}[:=]\s{0,9}["']?\s{0,9}(?!none\b|currentColor|inherit|url\()[#a-z]/i;

export function withInk(svg: string): string {
  const leavesColour = svg.includes('currentColor');
  if (!leavesColour && (NAMES_COLOUR.test(svg) || svg.includes('<image'))) return svg;
  const [root] = tags(svg, ['svg']);
  if (!root || root.empty || root.closes) return svg;
  const start = svg.slice(0, root.end - 1);
  const hasFill = /\sfill\s{0,9}=/.test(root.attributes);
  const fill = leavesColour || hasFill ? '' : ' fill="currentColor"';
  return `${start}${fill}><style>${INK}</style>${svg.slice(root.end)}`;
}
