/** What a dialog asks, and how the page that draws it talks to the main process. */

/** What came from outside and somebody is to agree to. It stands apart from our own words, and whole. */
export interface Quote {
  /** What it is, in our own words. */
  label?: string;
  /** What it is called where it comes from: a path, a branch, the field of a tool. */
  name?: string;
  text?: string;
}

export interface MessageBox {
  message: string;
  /** In our own words. */
  detail?: string;
  quotes?: Quote[];
  kind?: 'question' | 'warning';
  buttons: string[];
  /** The button that Enter presses, unless nobody asked for the box: then none. */
  standard: number;
  /** The answer to Escape, and of a window that closes meanwhile. */
  cancel: number;
  /**
   * The person did not ask for it, and may be typing or clicking: no key or click meant for something else answers.
   * "late": they did, a while ago, in a page that takes it along when it goes.
   */
  unasked?: boolean | 'late';
}

export interface FileBox {
  title: string;
  /** The label of the button that takes the choice. */
  button: string;
  pick: 'folder' | 'file' | 'new file';
  /** Several at once; for folders and files that exist. */
  several?: boolean;
  /** Where to begin. */
  folder: string;
  /** The name proposed for a new file. */
  name?: string;
  /** Only files that end in one of these, as ".har". */
  endings?: string[];
}

export type Question =
  { box: 'message'; dark: boolean; ask: MessageBox } | { box: 'file'; dark: boolean; ask: FileBox };

export interface Listing {
  /** What was asked for, as it was written. */
  asked: string;
  folder: string;
  parent: string | null;
  entries: { name: string; folder: boolean }[];
  error?: string;
}

/** From the main process to the page of the dialogs. */
export type ToDialogs = { question: Question | null; id: number } | { listing: Listing };
/** And back: the answer to the question with that id (null: none was given), or a folder to look into. */
export type FromDialogs = { answer: number | string[] | null; id: number } | { list: string };

export const DIALOGS_PATH = '/.dialogs';
