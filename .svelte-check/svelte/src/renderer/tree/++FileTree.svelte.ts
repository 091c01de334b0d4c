///<reference types="svelte" />
;
  import { untrack } from 'svelte';
  import ContextMenu, { type ContextMenuItem } from '../components/ContextMenu.svelte';
  import Empty from '../components/Empty.svelte';
  import VirtualList from '../components/VirtualList.svelte';
  import { app } from '../state/app.ts';
  import type { TreeRow } from '../state/tree.svelte.ts';
  import FileTreeRow from './FileTreeRow.svelte';
  import NewItemRow from './NewItemRow.svelte';
  import { takeTreeKey } from './tree-keys.ts';
  import { treeMenu } from './tree-menu.ts';
function $$render() {
 const line/*Ωignore_positionΩ*/ = (row: TreeRow)/*Ωignore_startΩ*/: ReturnType<import('svelte').Snippet>/*Ωignore_endΩ*/ => { async ()/*Ωignore_positionΩ*/ => {
  if(row.path === ''){
     { const $$_woRmetIweN0C = __sveltets_2_ensureComponent(NewItemRow); new $$_woRmetIweN0C({ target: __sveltets_2_any(), props: {    "depth":row.depth,"isDirectory":row.isDirectory,}});}
  }else{
     { const $$_woReerTeliF0C = __sveltets_2_ensureComponent(FileTreeRow); new $$_woReerTeliF0C({ target: __sveltets_2_any(), props: {          row,"away":!focused,"isOpen":openPaths.has(row.path),"onpress":takeFocus,"onmenu":(event) => openMenu(event, row),}});}
  }
};return __sveltets_2_any(0)};

  const ROW = 24;
  /** Short scrolls, and somebody who looks for a row by its name, find it drawn. */
  const OVERSCAN = 40;

  let tree: HTMLElement;
  let list = $state<VirtualList<TreeRow>>();
  let focused = $state(false);
  let menu = $state.raw<{ x: number; y: number; items: ContextMenuItem[] } | null>(null);

  const rows = $derived(app.visibleRows);
  /** The field for a new name stands under its folder, before what is in there. */
  const naming = $derived.by(() => {
    if (!app.creatingIn) return null;
    const folder = rows.findIndex((row) => row.path === app.creatingIn!.directory);
    return { at: folder + 1, depth: folder < 0 ? 0 : rows[folder]!.depth + 1, ...app.creatingIn };
  });
  const lines = $derived(
    naming ? rows.toSpliced(naming.at, 0, { ...naming, path: '', name: '', isHidden: false }) : rows,
  );
  const openPaths = $derived(new Set(app.tabs.map((tab) => tab.id)));
  const isEmpty = $derived(lines.length === 0 && app.isExpanded(app.workspace?.rootPath ?? ''));

  // However it was chosen, the chosen row comes into sight; files that change around it leave the tree where it is.
  $effect(() => {
    const path = app.selectedPath;
    const at = path === null ? -1 : untrack(() => rows.findIndex((row) => row.path === path));
    if (at >= 0) list?.reveal(at);
  });
  $effect(() => {
    if (naming) list?.reveal(naming.at);
  });

  // The keyboard comes back from a field for a name, unless it has gone elsewhere.
  const isTyping = $derived(naming !== null || app.renamingPath !== null);
  $effect(() => {
    if (isTyping) return () => document.activeElement === document.body && takeFocus();
  });

  const takeFocus = () => tree.focus({ preventScroll: true });

  function openMenu(event: MouseEvent, row: TreeRow | null) {
    event.preventDefault();
    event.stopPropagation();
    if (row) app.selectedPath = row.path;
    menu = { x: event.clientX, y: event.clientY, items: treeMenu(row) };
  }

  function oncontextmenu(event: MouseEvent) {
    // The menu key means the chosen entry, wherever the pointer is.
    const row = event.button === 2 ? null : tree.querySelector('.selected');
    if (!row) return openMenu(event, null);
    const { left, bottom } = row.getBoundingClientRect();
    event.preventDefault();
    menu = { x: left + ROW, y: bottom, items: treeMenu(app.selectedRow) };
  }

  function onkeydown(event: KeyboardEvent) {
    if (!isTyping && takeTreeKey(event)) event.preventDefault();
  }
;
async () => {




  { const $$_div0 = svelteHTML.createElement("div", {                 "class":`tree-root`,"role":`tree`,"tabindex":0,"aria-label":`Project`,"aria-activedescendant":app.selectedRow ? 'chosen-file' : undefined,"onfocusin":() => (focused = true),"onfocusout":() => (focused = false),oncontextmenu,onkeydown,});tree = $$_div0;
  if(isEmpty){
     { const $$_ytpmE1C = __sveltets_2_ensureComponent(Empty); new $$_ytpmE1C({ target: __sveltets_2_any(), props: {  "title":`Empty`,}});}
  }else{
     { const $$_tsiLlautriV1C = __sveltets_2_ensureComponent(VirtualList); const $$_tsiLlautriV1 = new $$_tsiLlautriV1C({ target: __sveltets_2_any(), props: {                  "class":`rows`,"role":`presentation`,"tabindex":-1,"rows":lines,"rowHeight":ROW,"overscan":OVERSCAN,"key":(row) => row.path,"row":line,}});list = $$_tsiLlautriV1;}
  }
 }

if(menu){
   { const $$_uneMtxetnoC0C = __sveltets_2_ensureComponent(ContextMenu); new $$_uneMtxetnoC0C({ target: __sveltets_2_any(), props: {    ...menu,"onClose":() => {
      menu = null;
      takeFocus();
    },}});}
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const FileTree__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type FileTree__SvelteComponent_ = ReturnType<typeof FileTree__SvelteComponent_>;
/*Ωignore_endΩ*/export default FileTree__SvelteComponent_;