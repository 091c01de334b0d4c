/** The regions of a file that git left in conflict, each between its markers. */

export interface ConflictRegion {
  /** The lines of the first and the last marker, from 0. */
  startLine: number;
  endLine: number;
  ours: string[];
  base: string[];
  theirs: string[];
  /** The lines of all its markers. */
  markers: number[];
}

export type Resolution = 'ours' | 'theirs' | 'both';

// A carriage return before the line feed belongs to the line end, not to the marker.
const START = /^<{7}(?:\s?.*)\r?$/;
const BASE = /^\|{7}(?:\s?.*)\r?$/;
const SEPARATOR = /^={7}\s*$/;
const END = /^>{7}(?:\s?.*)\r?$/;

export function parseConflicts(content: string): ConflictRegion[] {
  const lines = content.split('\n');
  const regions: ConflictRegion[] = [];
  for (let line = 0; line < lines.length; line += 1) {
    if (!START.test(lines[line]!)) continue;
    const region = readRegion(lines, line);
    // Without an end none of the later starts has one either.
    if (!region) break;
    regions.push(region);
    line = region.endLine;
  }
  return regions;
}

function readRegion(lines: string[], startLine: number): ConflictRegion | null {
  const region: ConflictRegion = {
    startLine,
    endLine: startLine,
    ours: [],
    base: [],
    theirs: [],
    markers: [startLine],
  };
  let section = region.ours;
  for (let line = startLine + 1; line < lines.length; line += 1) {
    const text = lines[line]!;
    const next = BASE.test(text) ? region.base : SEPARATOR.test(text) ? region.theirs : null;
    const isEnd = END.test(text);
    if (next || isEnd) region.markers.push(line);
    else section.push(text);
    if (isEnd) return { ...region, endLine: line };
    section = next ?? section;
  }
  return null;
}

export function resolveRegion(content: string, region: ConflictRegion, resolution: Resolution): string {
  const { startLine, endLine, ours, theirs } = region;
  const lines = content.split('\n');
  const chosen = { ours, theirs, both: [...ours, ...theirs] }[resolution];
  return [...lines.slice(0, startLine), ...chosen, ...lines.slice(endLine + 1)].join('\n');
}

export function resolveAll(content: string, resolution: Resolution): string {
  // From the last to the first: the lines of those before stay where they are.
  return parseConflicts(content).reduceRight((text, region) => resolveRegion(text, region, resolution), content);
}
