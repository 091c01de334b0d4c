///<reference types="svelte" />
;
  import type { editor } from 'monaco-editor';
  import { onMount, untrack } from 'svelte';
  import ContextMenu, { type ContextMenuItem } from '../components/ContextMenu.svelte';
  import { app } from '../state/app.ts';
  import { blameEntries } from './blame.ts';
  import { blameDecorations } from './blame-column.ts';
  import type { DocumentTab, Reveal } from './documents.ts';
  import { registerEditorFind } from './editor-commands.ts';
  import { codeMenuItems } from './editor-menu.ts';
  import EditorFind from './EditorFind.svelte';
  import './follow-window.svelte.ts';
  import { modelFor } from './models.ts';
  import { monaco } from './monaco.ts';
  import { EDITOR_OPTIONS } from './options.ts';

 type $$ComponentProps =  { id: string | null; groupId: string };function $$render() {


  let { id, groupId }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  let host: HTMLElement;
  let code = $state.raw<editor.IStandaloneCodeEditor>();
  let find: EditorFind;
  let menu = $state.raw<{ x: number; y: number; items: ContextMenuItem[] } | null>(null);
  let shown: string | null = null;
  /** Where each file was left: caret, scroll position and folds. */
  const places = new Map<string, editor.ICodeEditorViewState | null>();
  let annotations: editor.IEditorDecorationsCollection | undefined;

  const tab = $derived(app.documentOf(id));
  const focused = $derived(app.focusedGroupId === groupId);
  const blame = $derived(id === null ? undefined : app.blame.get(id));

  onMount(() => {
    const made = monaco.editor.create(host, { ...EDITOR_OPTIONS, model: null });
    made.onDidFocusEditorWidget(() => {
      app.focusGroup(groupId);
      lookAtDisk();
    });
    made.onWillChangeModel(() => shown !== null && places.set(shown, made.saveViewState()));
    made.onDidChangeCursorSelection(() => (app.readSelection = selectedText));
    registerEditorFind(made, {
      find: () => find.show(false),
      replace: () => find.show(true),
      findNext: () => find.findNext(),
      findPrevious: () => find.findPrevious(),
    });
    annotations = made.createDecorationsCollection();
    code = made;
    return () => made.dispose();
  });

  $effect(() => {
    if (code) show(code, tab);
  });

  $effect(() => {
    const reveal = app.pendingReveal;
    if (!code || !tab || !focused || reveal?.tabId !== tab.id) return;
    select(code, reveal.target);
    app.pendingReveal = null;
  });

  // After the text that it belongs to.
  $effect(() => {
    const model = tab && code?.getModel();
    annotations?.set(model && blame ? blameDecorations(model, blameEntries(blame)) : []);
    code?.updateOptions({ guides: { indentation: !blame, bracketPairs: false } });
  });

  function show(code: editor.IStandaloneCodeEditor, tab: DocumentTab | null) {
    // The record's text is only the start of a model, and changes as one types.
    untrack(() => {
      find.dismiss();
      code.setModel(tab && modelFor(tab));
      shown = tab?.id ?? null;
      if (!tab) return;
      lookAtDisk();
      const place = places.get(tab.id);
      if (place) code.restoreViewState(place);
      if (focused) code.focus();
    });
  }

  /** Nobody tells of changes outside the open folder: typing there could bring old text back over new. */
  function lookAtDisk() {
    if (shown !== null && app.relative(shown) === shown) void app.reloadOpenFiles(new Set([shown]));
  }

  function select(code: editor.IStandaloneCodeEditor, { line, column = 1, length = 0 }: Reveal) {
    code.setSelection(new monaco.Range(line, column, line, column + length));
    code.revealLineInCenter(line);
    code.focus();
  }

  function selectedText(): string {
    const selection = code?.getSelection();
    return (selection && code?.getModel()?.getValueInRange(selection)) ?? '';
  }

  function oncontextmenu(event: MouseEvent) {
    event.preventDefault();
    // The menu gets the release of the button, and the editor would take it for held.
    event.target!.dispatchEvent(new MouseEvent('mouseup', { bubbles: true, button: event.button }));
    menu = { x: event.clientX, y: event.clientY, items: codeMenuItems(code, { tab }) };
  }
;
async () => {


 { svelteHTML.createElement("div", { "class":`editor`,});
   { const $$_div1 = svelteHTML.createElement("div", {      "class":`code`,"role":`presentation`,oncontextmenu,});host = $$_div1; }
   { const $$_dniFrotidE1C = __sveltets_2_ensureComponent(EditorFind); const $$_dniFrotidE1 = new $$_dniFrotidE1C({ target: __sveltets_2_any(), props: {   code,}});find = $$_dniFrotidE1;}
 }
if(menu){ { const $$_uneMtxetnoC0C = __sveltets_2_ensureComponent(ContextMenu); new $$_uneMtxetnoC0C({ target: __sveltets_2_any(), props: {   ...menu,"onClose":() => (menu = null),}});}}


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const CodeEditor__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type CodeEditor__SvelteComponent_ = ReturnType<typeof CodeEditor__SvelteComponent_>;
/*Ωignore_endΩ*/export default CodeEditor__SvelteComponent_;