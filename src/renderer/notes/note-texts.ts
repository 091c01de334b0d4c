/**
 * What stands in the editors of notes. The code editor comes with the first text that is shown; the store reaches what
 * is typed there through this list, and never the editor itself.
 */
interface NoteText {
  read(): string;
  /** Puts another text in its place, in one step that can be undone. */
  replace(text: string): void;
  close(): void;
}

/** By the note's id. A text stays, with its undo, when its tab is closed. */
export const noteTexts = new Map<string, NoteText>();
