/** What the palette lists, and how what was typed shows in it. */
import type { FileMatch } from '../../shared/files.ts';
import type { TaskRow } from '../../shared/runs.ts';
import type { Reveal } from '../editor/documents.ts';
import { goToLine } from '../editor/editor-commands.ts';
import { folderOf, nameOf } from '../files/paths.ts';
import { allActions } from '../keymap/global-actions.ts';
import { keymap } from '../keymap/keymap.svelte.ts';
import { app } from '../state/app.ts';
import { pastedPlace } from './pasted-place.ts';
import { hasWords } from './has-words.ts';

export type PaletteItem = {
  id: string;
  label: string;
  /** Its file's picture stands before the label. */
  file?: boolean;
  detail?: string;
  trailing?: string;
  /** Null: it cannot be chosen yet. A file also gets what was typed for it meanwhile. */
  run: ((typed?: string) => unknown) | null;
};

/** Rows that are drawn at most. */
export const SHOWN = 40;

function fileItem(path: string, relative = app.folder.relative(path), place?: Reveal): PaletteItem {
  const folder = folderOf(relative);
  return {
    id: `file.${path}`,
    label: nameOf(path),
    file: true,
    ...(folder && { detail: folder }),
    ...(place && { trailing: `Line ${place.line}` }),
    run: (typed) => app.documents.openFile(path, place, null, typed),
  };
}

const contains = (text: string, query: string) => text.toLowerCase().includes(query.trim().toLowerCase());

/** The actions, and once something is asked for the tasks too. */
export function actionItems(query: string): PaletteItem[] {
  const actions = allActions
    .filter(({ title }) => contains(title, query))
    .map((action) => ({
      id: `action.${action.id}`,
      label: action.title,
      detail: action.category,
      trailing: keymap.label(action),
      run: action.run,
    }));
  const wanted = query.trim();
  const tasks = wanted ? app.tasks.tasks.map(taskItem) : [];
  const found = tasks.filter(({ label, detail }) => hasWords(`${label} ${detail}`, wanted));
  // A "unit" must not hide behind "unit tests".
  const isNamed = ({ label }: PaletteItem) => Number(` ${label}`.toLowerCase().endsWith(` ${wanted}`.toLowerCase()));
  found.sort((a, b) => isNamed(b) - isNamed(a));
  return [...actions, ...found].slice(0, SHOWN);
}

function taskItem({ id, name, description }: TaskRow): PaletteItem {
  const running = app.tasks.isWanted(id);
  return {
    id: `task.${id}`,
    label: `${running ? 'Stop' : 'Run'} ${name}`,
    ...(description && { detail: description }),
    run: () => (running ? app.tasks.cancelTask(id) : app.tasks.runTask(id)),
  };
}

export function recentItems(query: string): PaletteItem[] {
  return app.documents.recentFiles
    .filter((path) => contains(nameOf(path), query))
    .slice(0, SHOWN)
    .map((path) => fileItem(path));
}

/** A line that was pasted with the name is where the file opens. */
export function foundItems(matches: readonly FileMatch[], query: string): PaletteItem[] {
  const { line, column } = pastedPlace(query);
  const place = line === undefined ? undefined : { line, ...(column !== undefined && { column }) };
  return matches.slice(0, SHOWN).map(({ path, relative }) => fileItem(path, relative, place));
}

/** A place in the editor that asked: "12", "12:4" or "12, 4". Anything else is none. */
export function placeItems(query: string, target: { lineCount: number } | null): PaletteItem[] {
  const place = /^(\d+)(?:\s*[:,]\s*(\d+))?$/.exec(query.trim());
  if (!place) return [];
  const [line, column] = [place[1], place[2]];
  return [
    {
      id: 'line',
      label: `Line ${line}${column === undefined ? '' : `, column ${column}`}`,
      ...(target && { detail: `of ${target.lineCount}` }),
      run: () => goToLine(Number(line), column === undefined ? undefined : Number(column)),
    },
  ];
}

/** A label in runs: what the query found in it is marked, in one piece or letter by letter. */
export function highlight(label: string, query: string): { text: string; marked: boolean }[] {
  const needle = query.trim().toLowerCase();
  const marked = markedPlaces(label.toLowerCase(), needle);
  const runs: { text: string; marked: boolean }[] = [];
  for (const [at, letter] of [...label].entries()) {
    const last = runs.at(-1);
    if (last && last.marked === marked.has(at)) last.text += letter;
    else runs.push({ text: letter, marked: marked.has(at) });
  }
  return runs;
}

function markedPlaces(label: string, needle: string): ReadonlySet<number> {
  const letters = [...label];
  const wanted = [...needle];
  const whole = label.indexOf(needle);
  if (whole >= 0) {
    const start = [...label.slice(0, whole)].length;
    return new Set(wanted.map((_, at) => start + at));
  }
  const places = new Set<number>();
  let from = 0;
  for (const letter of wanted) {
    const at = letters.indexOf(letter, from);
    if (at < 0) return new Set();
    places.add(at);
    from = at + 1;
  }
  return places;
}
