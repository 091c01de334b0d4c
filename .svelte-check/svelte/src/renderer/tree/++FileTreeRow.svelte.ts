///<reference types="svelte" />
;
  import Icon from '../components/Icon.svelte';
  import InlineInput from '../components/InlineInput.svelte';
  import FileIcon from '../files/FileIcon.svelte';
  import { drag, startDrag } from '../panes/drag.svelte.ts';
  import { app } from '../state/app.ts';
  import type { TreeRow } from '../state/tree.svelte.ts';


  interface Props {
    row: TreeRow;
    /** The keyboard is somewhere else. */
    away: boolean;
    /** Some pane shows it. */
    isOpen: boolean;
    onpress: () => void;
    onmenu: (event: MouseEvent) => void;
  };function $$render() {
  const sign/*Ωignore_positionΩ*/ = ()/*Ωignore_startΩ*/: ReturnType<import('svelte').Snippet>/*Ωignore_endΩ*/ => { async ()/*Ωignore_positionΩ*/ => {
   { svelteHTML.createElement("span", { "class":['twisty', { empty: !isDirectory, expanded }],});
    if(isDirectory){ { const $$_nocI1C = __sveltets_2_ensureComponent(Icon); new $$_nocI1C({ target: __sveltets_2_any(), props: {    "name":`chevron`,"size":12,}});}}
   }
   { const $$_nocIeliF0C = __sveltets_2_ensureComponent(FileIcon); new $$_nocIeliF0C({ target: __sveltets_2_any(), props: {    name,isDirectory,"open":expanded,}});}
};return __sveltets_2_any(0)};


  let { row, away, isOpen, onpress, onmenu }: Props = $props();

  const { path, name, isDirectory } = $derived(row);
  const expanded = $derived(isDirectory && app.isExpanded(path));
  const selected = $derived(app.selectedPath === path);
  const status = $derived(
    isDirectory ? (app.conflictedFolders.has(path) ? 'conflicted' : undefined) : app.vcsStatus.get(path),
  );

  /** What git ignores, and what is about to move. */
  const dimmed = $derived((row.isHidden && !status) || app.isCut(path));

  function onclick() {
    if (drag.consumedClick()) return;
    app.selectedPath = path;
    void app.activateSelection();
  }

  function onpointerdown(event: PointerEvent) {
    if (!isDirectory) startDrag(event, { item: { kind: 'file', id: path }, label: name, from: null });
  }

  /** The tree keeps the keyboard: a row may be gone from the page in a moment. */
  function onmousedown(event: MouseEvent) {
    event.preventDefault();
    onpress();
  }
;
async () => {



if(app.renamingPath === path){
   { svelteHTML.createElement("div", {  "class":`row list-row`,});__sveltets_2_ensureType(String, Number, row.depth);
    ;__sveltets_2_ensureSnippet(sign());
     { const $$_tupnIenilnI1C = __sveltets_2_ensureComponent(InlineInput); new $$_tupnIenilnI1C({ target: __sveltets_2_any(), props: {       "value":name,"onCommit":(text) => app.confirmRename(path, text),"onCancel":() => (app.renamingPath = null),}});}
   }
}else{
   { svelteHTML.createElement("button", {                       "type":`button`,"role":`treeitem`,"tabindex":-1,"id":selected ? 'chosen-file' : undefined,"class":['row', 'list-row', { selected, away, open: isOpen, dimmed }],"aria-level":row.depth + 1,"aria-expanded":isDirectory ? expanded : undefined,"aria-selected":selected,onclick,onpointerdown,onmousedown,"oncontextmenu":onmenu,});__sveltets_2_ensureType(String, Number, row.depth);
    ;__sveltets_2_ensureSnippet(sign());
     { svelteHTML.createElement("span", { "class":['name', 'cut', status],});name; }
   }
}


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const FileTreeRow__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type FileTreeRow__SvelteComponent_ = ReturnType<typeof FileTreeRow__SvelteComponent_>;
/*Ωignore_endΩ*/export default FileTreeRow__SvelteComponent_;