/** Where the sections of a window stand: the next page shows that much before it can draw them. */
export interface Sketch {
  /** The folder that was open; each has its own arrangement. */
  root: string;
  width: number;
  height: number;
  /** The colour of the sections' stroke, in a skin that has one. */
  line: string | null;
  sections: SketchedSection[];
}

/** Its four edges from the window's left and top, and the radius of its corners. */
export type SketchedSection = [left: number, top: number, right: number, bottom: number, radius: number];
