/** The editor's services can be replaced before the first of them is used; its own types do not tell how. */
declare module 'monaco-editor/editor/standalone/browser/standaloneServices.js' {
  export const StandaloneServices: {
    initialize(services: Record<string, object>): void;
    get<Service>(id: { _?: Service }): Service;
  };
}

/** Takes changes of one text or of several. */
declare module 'monaco-editor/editor/browser/services/bulkEditService.js' {
  type Edit = { textEdit?: { text: string; insertAsSnippet?: boolean } };
  type Change = Edit[] | { edits: Edit[] };
  export const IBulkEditService: { _?: { apply(change: Change, options?: object): Promise<object> } };
}

/** Whoever shows a hover asks here for what draws it. */
declare module 'monaco-editor/base/browser/ui/hover/hoverDelegateFactory.js' {
  type Placement = 'mouse' | 'element';
  export function setHoverDelegateFactory(make: (placement: Placement, instantHover: boolean) => object): void;
  export function getDefaultHoverDelegate(placement: Placement): object;
}

declare module 'monaco-editor/platform/hover/browser/hover.js' {
  export class WorkbenchHoverDelegate {}
}

declare module 'monaco-editor/platform/instantiation/common/instantiation.js' {
  type InstantiationService = { createInstance(type: new () => object, ...given: unknown[]): object };
  export const IInstantiationService: { _?: InstantiationService };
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

/** The steps to undo and to redo. */
declare module 'monaco-editor/platform/undoRedo/common/undoRedo.js' {
  import type { Uri } from 'monaco-editor';
  import type { SingleModelEditStackElement } from 'monaco-editor/editor/common/model/editStack.js';
  type Entry = { actual: SingleModelEditStackElement };
  type UndoRedoService = {
    _editStacks: Map<string, { _past: Entry[]; _future: Entry[] }>;
    getUriComparisonKey(resource: Uri): string;
  };
  export const IUndoRedoService: { _?: UndoRedoService };
}

declare module 'monaco-editor/editor/common/core/textChange.js' {
  export class TextChange {
    constructor(oldPosition: number, oldText: string, newPosition: number, newText: string);
    oldPosition: number;
    oldText: string;
    newPosition: number;
    newText: string;
  }
}

declare module 'monaco-editor/editor/common/model/editStack.js' {
  import type { TextChange } from 'monaco-editor/editor/common/core/textChange.js';
  export class SingleModelEditStackData {
    static deserialize(source: ArrayBuffer): SingleModelEditStackData;
    constructor(
      beforeVersionId: number,
      afterVersionId: number,
      beforeEOL: number,
      afterEOL: number,
      beforeCursorState: null,
      afterCursorState: null,
      changes: TextChange[],
    );
    beforeVersionId: number;
    afterVersionId: number;
    beforeEOL: number;
    afterEOL: number;
    changes: TextChange[];
    serialize(): ArrayBuffer;
  }
  export class SingleModelEditStackElement {
    _data: SingleModelEditStackData | ArrayBuffer;
  }
}
declare module 'monaco-editor/editor/common/languages.js' {
  import type { IDisposable, IEvent } from 'monaco-editor';

  /** How a language is coloured. */
  type Support = { readonly tokenizeEncoded: unknown };
  export const TokenizationRegistry: {
    get(languageId: string): Support | null;
    register(languageId: string, support: Support): IDisposable;
    onDidChange: IEvent<{ changedLanguages: string[] }>;
  };
}

/** How the editor reads a language. */
declare module 'monaco-editor/languages/definitions/*' {
  import type { languages } from 'monaco-editor';
  export const language: languages.IMonarchLanguage;
}
