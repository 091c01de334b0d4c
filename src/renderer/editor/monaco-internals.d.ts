/** The editor's services can be replaced before the first of them is used; its own types do not tell how. */
declare module 'monaco-editor/editor/standalone/browser/standaloneServices.js' {
  export const StandaloneServices: { initialize(services: Record<string, object>): void };
}

/** Compares two sequences for as long as it is told to go on; what it did not come to counts as one change. */
declare module 'monaco-editor/base/common/diff/diff.js' {
  interface Sequence {
    getElements(): string[];
  }
  interface Change {
    originalStart: number;
    originalLength: number;
    modifiedStart: number;
    modifiedLength: number;
  }
  export class LcsDiff {
    constructor(original: Sequence, modified: Sequence, goOn: () => boolean);
    ComputeDiff(pretty: boolean): { changes: Change[] };
  }
}
