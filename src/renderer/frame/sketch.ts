import type { SketchedSection } from '../../shared/sketch.ts';

/** What lies on the window's ground: whatever has the colour of a section, and no other such thing around it. */
export function sketchSections(window: Element): SketchedSection[] {
  const { backgroundColor: ofSections } = getComputedStyle(document.body);
  const sections: SketchedSection[] = [];
  const look = (around: Element) => {
    for (const element of around.children) {
      if (!(element instanceof HTMLElement)) continue;
      const { backgroundColor, borderRadius } = getComputedStyle(element);
      if (backgroundColor !== ofSections) look(element);
      else {
        const { left, top, right, bottom } = element.getBoundingClientRect();
        if (right > left && bottom > top) sections.push([left, top, right, bottom, parseFloat(borderRadius) || 0]);
      }
    }
  };
  look(window);
  return sections;
}
