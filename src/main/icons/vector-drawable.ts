/** Android draws many launcher icons from an XML of paths. Here they become the same drawing as SVG. */
import { androidAttribute, tags } from './markup.ts';

/** An adaptive icon's canvas; launchers show the inner part of it. */
const ADAPTIVE_SIZE = 108;
const ADAPTIVE_INSET = 18;

/** Null: nothing in it can be drawn. */
export function vectorDrawableToSvg(xml: string): string | null {
  const [vector] = tags(xml, ['vector']);
  if (!vector) return null;
  const width = number(androidAttribute(vector.attributes, 'viewportWidth')) ?? 24;
  const height = number(androidAttribute(vector.attributes, 'viewportHeight')) ?? 24;
  const drawn: string[] = [];
  let openGroups = 0;
  let hasPath = false;
  for (const { name, attributes, closes, empty } of tags(xml, ['group', 'path'])) {
    if (name === 'group' && closes) {
      if (openGroups > 0) drawn.push('</g>');
      openGroups = Math.max(0, openGroups - 1);
    } else if (name === 'group' && !empty) {
      drawn.push(`<g${transform(attributes)}>`);
      openGroups++;
    } else if (name === 'path' && !closes) {
      const element = path(attributes);
      if (element) drawn.push(element);
      hasPath ||= element !== null;
    }
  }
  if (!hasPath) return null;
  const isAdaptive = width === ADAPTIVE_SIZE && height === ADAPTIVE_SIZE;
  const inner = ADAPTIVE_SIZE - 2 * ADAPTIVE_INSET;
  const box = isAdaptive ? [ADAPTIVE_INSET, ADAPTIVE_INSET, inner, inner] : [0, 0, width, height];
  const groupEnds = '</g>'.repeat(openGroups);
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${box.join(' ')}">${drawn.join('')}${groupEnds}</svg>`;
}

function path(attributes: string): string | null {
  const data = androidAttribute(attributes, 'pathData');
  // Also keeps whatever is no drawing out of the SVG.
  if (!data || !/^[\s\d.,eE+\-MLHVCSQTAZmlhvcsqtaz]+$/.test(data)) return null;
  const fill = color(androidAttribute(attributes, 'fillColor'));
  const stroke = color(androidAttribute(attributes, 'strokeColor'));
  if (fill === null && stroke === null) return null;
  const parts = [`d="${data}"`, `fill="${fill ?? 'none'}"`];
  const alpha = number(androidAttribute(attributes, 'fillAlpha'));
  if (fill !== null && alpha !== null) parts.push(`fill-opacity="${alpha}"`);
  if (androidAttribute(attributes, 'fillType') === 'evenOdd') parts.push('fill-rule="evenodd"');
  if (stroke !== null) {
    parts.push(`stroke="${stroke}"`, `stroke-width="${number(androidAttribute(attributes, 'strokeWidth')) ?? 1}"`);
    const cap = androidAttribute(attributes, 'strokeLineCap');
    if (cap === 'round' || cap === 'square') parts.push(`stroke-linecap="${cap}"`);
    const join = androidAttribute(attributes, 'strokeLineJoin');
    if (join === 'round' || join === 'bevel') parts.push(`stroke-linejoin="${join}"`);
  }
  return `<path ${parts.join(' ')}/>`;
}

/** Read from right to left, as SVG applies them, these are the steps in Android's order. */
function transform(attributes: string): string {
  const value = (name: string, otherwise: number) => number(androidAttribute(attributes, name)) ?? otherwise;
  const [pivotX, pivotY] = [value('pivotX', 0), value('pivotY', 0)];
  const [translateX, translateY] = [value('translateX', 0), value('translateY', 0)];
  const [scaleX, scaleY] = [value('scaleX', 1), value('scaleY', 1)];
  const rotation = value('rotation', 0);
  const steps: string[] = [];
  if (translateX !== 0 || translateY !== 0) steps.push(`translate(${translateX} ${translateY})`);
  if (rotation !== 0) steps.push(`rotate(${rotation} ${pivotX} ${pivotY})`);
  if (scaleX !== 1 || scaleY !== 1) {
    const back = `${0 - pivotX} ${0 - pivotY}`;
    steps.push(`translate(${pivotX} ${pivotY}) scale(${scaleX} ${scaleY}) translate(${back})`);
  }
  return steps.length > 0 ? ` transform="${steps.join(' ')}"` : '';
}

/** Null: none, or one that nobody would see. Colours of the app's resources are not known here. */
function color(value: string | null): string | null {
  if (value === null) return null;
  if (/^[@?]/.test(value)) return 'currentColor';
  let digits = /^#([0-9a-f]{3,8})$/i.exec(value)?.[1];
  if (digits === undefined) return null;
  if (digits.length < 5) digits = digits.replace(/./g, '$&$&');
  if (digits.length === 6) return `#${digits}`;
  if (digits.length !== 8) return null;
  const [alpha, red, green, blue] = digits.match(/../g)!.map((pair) => parseInt(pair, 16)) as [
    number,
    number,
    number,
    number,
  ];
  return alpha === 0 ? null : `rgba(${red},${green},${blue},${Number((alpha / 255).toFixed(3))})`;
}

/** "24dp" is 24. */
function number(value: string | null): number | null {
  const found = parseFloat(value ?? '');
  // Adding 0 makes -0 a 0.
  return Number.isFinite(found) ? found + 0 : null;
}
