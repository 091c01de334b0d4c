///<reference types="svelte" />
;
  import type { editor } from 'monaco-editor';
  import { onMount, untrack } from 'svelte';
  import Tag from '../components/Tag.svelte';
  import '../editor/follow-window.svelte.ts';
  import { borrowModel, fileText, modelFor } from '../editor/models.ts';
  import { monaco } from '../editor/monaco.ts';
  import { openTexts } from '../editor/open-texts.ts';
  import { EDITOR_OPTIONS } from '../editor/options.ts';
  import { failureText } from '../failure.ts';
  import { folderOf } from '../files/paths.ts';
  import { app } from '../state/app.ts';
  import { PreviewedFile } from './previewed-file.svelte.ts';
  import type { FoundFile, Match } from './results.ts';


  /** The file in the editor: not the chosen one while an edit to it cannot be written. */
  type Held = { file: FoundFile; model: editor.ITextModel | null; edits?: PreviewedFile; release(): void };;
 type $$ComponentProps =  { file: FoundFile | undefined; match: Match | undefined };function $$render() {


  let { file, match }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();


  let host: HTMLElement;
  let code: editor.IStandaloneCodeEditor;
  let marks: editor.IEditorDecorationsCollection;
  let held = $state.raw<Held | null>(null);
  let failure = $state('');
  let asked = 0;

  /** Writes what is typed. False: it could not be, and is only here. */
   async function settle(): Promise<boolean> {
    return (await held?.edits?.settle()) ?? true;
  }

  onMount(() => {
    // Suggestions are placed by the window, which the blurred ground of this dialog would shift.
    const over = document.createElement('div');
    over.className = 'monaco-editor';
    host.closest('dialog')?.append(over);
    code = monaco.editor.create(host, {
      ...EDITOR_OPTIONS,
      model: null,
      overflowWidgetsDomNode: over,
      folding: false,
      padding: { top: 6, bottom: 8 },
      stickyScroll: { enabled: false },
      lineNumbersMinChars: 4,
      renderLineHighlightOnlyWhenFocus: false,
      occurrencesHighlight: 'off',
    });
    marks = code.createDecorationsCollection();
    return () => {
      asked += 1;
      code.dispose();
      over.remove();
      if (held) void letGo(held);
    };
  });

  $effect(() => {
    const wanted = file;
    untrack(() => void show(wanted));
  });

  $effect(() => {
    if (!held?.model || held.file.path !== file?.path) return;
    marks.set(
      file.matches.map((found) => ({
        range: new monaco.Range(found.line, found.column, found.line, found.column + found.length),
        options: { className: found === match ? 'tarvik-find-current' : 'tarvik-find-match' },
      })),
    );
    if (!match) return;
    code.setPosition({ lineNumber: match.line, column: match.column });
    code.revealLineInCenter(match.line, monaco.editor.ScrollType.Immediate);
  });

  async function show(wanted: FoundFile | undefined) {
    const turn = ++asked;
    if (wanted && wanted.path === held?.file.path) {
      held = { ...held, file: wanted };
      return;
    }
    if (!(await settle()) || turn !== asked) return;
    const next = wanted ? await take(wanted) : null;
    if (turn !== asked) {
      next?.release();
      return;
    }
    const before = held;
    code.setModel(next?.model ?? null);
    held = next;
    if (before) void letGo(before);
  }

  async function take(wanted: FoundFile): Promise<Held> {
    failure = '';
    const tab = app.documentOf(wanted.path);
    if (tab?.kind === 'file' && tab.error === undefined) {
      return { file: wanted, model: modelFor(tab), release() {} };
    }
    try {
      const { model, dispose } = await borrowModel(wanted.path);
      const lost = () => model.isDisposed() || openTexts.has(wanted.path);
      const edits = new PreviewedFile(wanted.path, () => (lost() ? null : fileText(model)));
      const watch = model.onDidChangeContent(() => edits.edited());
      const release = () => {
        watch.dispose();
        edits.forget();
        dispose();
      };
      return { file: wanted, model, edits, release };
    } catch (error) {
      failure = failureText(error);
      return { file: wanted, model: null, release() {} };
    }
  }

  async function letGo({ edits, release }: Held) {
    await edits?.settle();
    release();
  }
;
async () => {


 { svelteHTML.createElement("div", { "class":`preview card`,});
  if(held){
     { svelteHTML.createElement("header", {});
       { svelteHTML.createElement("span", { "class":`name`,});held.file.name; }
       { svelteHTML.createElement("span", { "class":`folder cut`,});folderOf(held.file.relative); }
      if(held.edits?.refused){ { const $$_gaT2C = __sveltets_2_ensureComponent(Tag); new $$_gaT2C({ target: __sveltets_2_any(), props: { children:() => { return __sveltets_2_any(0); },"tone":`danger`,}});  Tag}}
     }
  }
   { const $$_div1 = svelteHTML.createElement("div", {  "class":`code`,});host = $$_div1; }
  if(failure){ { svelteHTML.createElement("p", {});failure; }}
 }


};
return { props: {} as any as $$ComponentProps, exports: {} as any as { settle: typeof settle }, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const FindPreview__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type FindPreview__SvelteComponent_ = ReturnType<typeof FindPreview__SvelteComponent_>;
/*Ωignore_endΩ*/export default FindPreview__SvelteComponent_;