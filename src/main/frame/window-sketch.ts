import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import type { Desktop } from '../../desktop/desktop.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { Sketch, SketchedSection } from '../../shared/sketch.ts';
import { JsonFile } from '../profile/json-file.ts';

/** More sections than anybody can see side by side. */
const MOST = 100;

/**
 * Keeps where the sections of the window stood, so that the next one begins with them. Anybody on this machine may read
 * what a window begins with: it is geometry, and no more.
 */
export class WindowSketch {
  #file: JsonFile<Sketch | null>;
  #known = '';

  constructor(private desktop: Desktop) {
    this.#file = new JsonFile(join(desktop.folders.profile, 'window-sketch.json'), sketchIn);
  }

  /** @param folder to be opened; without one it is that of the last time */
  async restore(folder?: string): Promise<void> {
    const sketch = await this.#file.read();
    if (sketch && (!folder || realPath(folder) === sketch.root)) this.desktop.sketch = draw(sketch);
  }

  async keep(given: unknown): Promise<void> {
    const sketch = sketchIn(given);
    const text = JSON.stringify(sketch);
    if (!sketch || text === this.#known) return;
    this.#known = text;
    this.desktop.sketch = draw(sketch);
    await this.#file.update(() => sketch);
  }
}

function realPath(folder: string): string | null {
  try {
    return realpathSync(folder);
  } catch {
    return null;
  }
}

/** Whoever sends or wrote it, only numbers and a colour get into the page. */
function sketchIn(found: unknown): Sketch | null {
  if (!isRecord(found) || !Array.isArray(found.sections)) return null;
  const { root, width, height, line } = found;
  const areNumbers = (list: unknown): list is number[] => Array.isArray(list) && list.every(Number.isFinite);
  const sections = found.sections.filter((list): list is SketchedSection => areNumbers(list) && list.length === 5);
  if (typeof root !== 'string' || !areNumbers([width, height]) || sections.length > MOST) return null;
  const colour = typeof line === 'string' && /^#[0-9a-f]{3,8}$/i.test(line) ? line : null;
  return { root, width: Number(width), height: Number(height), line: colour, sections };
}

/** The window may have another size now: an edge keeps its distance to the middle, or to the side, that is near. */
function draw({ width, height, line, sections }: Sketch): string {
  const from = (start: number, whole: number) => {
    const fromMiddle = start - whole / 2;
    if (Math.abs(fromMiddle) < whole / 6) return `calc(50% + ${fromMiddle}px)`;
    return fromMiddle > 0 ? `calc(100% - ${whole - start}px)` : `${start}px`;
  };
  return sections
    .map(([left, top, right, bottom, radius]) => {
      const inset = [from(top, height), from(width - right, width), from(height - bottom, height), from(left, width)];
      // What is round all the same is no section.
      const border = line && radius === 0 ? `;border:1px solid ${line};box-sizing:border-box` : '';
      return `<i style="inset:${inset.join(' ')};border-radius:${radius}px${border}"></i>`;
    })
    .join('');
}
