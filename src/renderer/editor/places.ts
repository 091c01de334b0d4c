/** Where each file was left: caret, scroll position and folds, also over a reload and a restart. */
import type { editor } from 'monaco-editor';
import { isRecord, readJson, writeText } from '../state/storage.ts';

type Place = editor.ICodeEditorViewState;

const KEY = 'tarvik.editor.places';
/** Of the files left last. */
const KEPT = 200;

let places: Map<string, Place> | undefined;
/** Of each editor on screen: how it says where it is. */
const onScreen = new Set<() => void>();

/** In a pane, else wherever the file was seen last, be it in an editor that still shows it: a split goes on from there. */
export function placeOf(pane: string, path: string): Place | undefined {
  for (const leave of onScreen) leave();
  const all = stored();
  return all.get(`${pane} ${path}`) ?? all.get(path);
}

export function leavePlace(pane: string, path: string, place: Place): void {
  const all = stored();
  for (const key of [`${pane} ${path}`, path]) {
    all.delete(key);
    all.set(key, place);
  }
}

/** For an editor that says `leave` of what it shows: also before the page goes. Answers how to end it, which stores too. */
export function keepPlaces(leave: () => void): () => void {
  const store = () => {
    leave();
    storePlaces();
  };
  onScreen.add(leave);
  const ends = ['leave', 'pagehide'];
  for (const end of ends) addEventListener(end, store);
  return () => {
    for (const end of ends) removeEventListener(end, store);
    store();
    onScreen.delete(leave);
  };
}

function storePlaces(): void {
  writeText(KEY, JSON.stringify(Object.fromEntries([...stored()].slice(-2 * KEPT))));
}

function stored(): Map<string, Place> {
  if (places) return places;
  const found = readJson(KEY);
  places = new Map(isRecord(found) ? (Object.entries(found) as [string, Place][]) : []);
  return places;
}
