/**
 * The texts of open files as the code editor holds them. The editor is a large program that comes with the first
 * file; the store reaches what is typed there through this list, and never the editor itself.
 */
export interface OpenText {
  /** The whole text as the file is to hold it. */
  read(): string;
  /** Puts another text in its place, in one step that can be undone. */
  replace(text: string): void;
  /**
   * Adds to its end what others added there behind so many letters. False: the whole is to be replaced, for it is not
   * quite the file's text, or its lines do not all end alike.
   */
  append(text: string, behind: number): boolean;
  /** The file has another path now; the text and its undo stay. */
  moveTo(path: string, language: string): void;
  /** The file holds it now. */
  saved?(): void;
  close(): void;
}

/** By absolute path. */
export const openTexts = new Map<string, OpenText>();
