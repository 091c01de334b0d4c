///<reference types="svelte" />
;
  import IconButton from '../components/IconButton.svelte';
  import { app } from '../state/app.ts';
  import type { PaneItem } from '../state/layout-tree.ts';
  import { drag, startDrag } from './drag.svelte.ts';
  import { enterPane } from './enter-pane.ts';
  import TabMark from './TabMark.svelte';


  interface Props {
    item: PaneItem;
    index: number;
    groupId: string;
    active: boolean;
    onmenu: (event: MouseEvent) => void;
  };function $$render() {



  let { item, index, groupId, active, onmenu }: Props = $props();

  const tab = $derived(item.kind === 'file' ? app.tabs.find((open) => open.id === item.id) : undefined);
  const label = $derived(app.itemLabel(item));
  const elsewhere = $derived(
    item.kind === 'terminal' ? app.elsewhereTerminal(item.id) : app.elsewhere(tab?.path ?? ''),
  );
  const title = $derived(item.kind === 'terminal' ? label : (tab?.path ?? item.id));
  const dragging = $derived(drag.payload?.from === groupId && drag.payload.item.id === item.id);

  function choose() {
    if (drag.consumedClick()) return;
    app.selectItem(groupId, item.id);
    // Of a tab that is in front already, nothing else takes the keyboard.
    enterPane(groupId);
  }

  let select: HTMLButtonElement;
  // A tab that comes to the front is in sight, in a strip of several rows too.
  $effect(() => {
    if (active) select.scrollIntoView({ block: 'nearest' });
  });
;
async () => {


  { svelteHTML.createElement("div", {      "class":['tab', 'one-ring', { active, dragging, pinned: item.pinned }],...__sveltets_2_empty({"data-tab-index":index}),"oncontextmenu":onmenu,});
   { const $$_button1 = svelteHTML.createElement("button", {                "type":`button`,"class":`select`,"role":`tab`,"aria-selected":active,"title":elsewhere === null ? title : `${title}\nIn the ${elsewhere} worktree`,"onclick":choose,"onpointerdown":(event) => startDrag(event, { item, label, from: groupId }),});select = $$_button1;
     { const $$_kraMbaT2C = __sveltets_2_ensureComponent(TabMark); new $$_kraMbaT2C({ target: __sveltets_2_any(), props: {       "id":item.id,"kind":item.kind,tab,"dirty":tab !== undefined && app.isDirty(tab),}});}
     { svelteHTML.createElement("span", { "class":`name cut`,});label; }
    if(elsewhere !== null){ { svelteHTML.createElement("span", { "class":`wt-mark`,}); }}
     { svelteHTML.createElement("span", {  "class":`cover`,"title":"",}); }
   }
  if(item.pinned){
     { const $$_nottuBnocI1C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI1C({ target: __sveltets_2_any(), props: {          "icon":`pin`,"iconSize":12,"label":`Unpin`,"class":`pin`,"onclick":() => app.togglePin(groupId, item.id),}});}
  }else{
     { const $$_nottuBnocI1C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI1C({ target: __sveltets_2_any(), props: {           "icon":`close`,"iconSize":13,"label":`Close`,"class":`close`,"onclick":() => app.requestCloseItem(groupId, item.id),}});}
  }
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Tab__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Tab__SvelteComponent_ = ReturnType<typeof Tab__SvelteComponent_>;
/*Ωignore_endΩ*/export default Tab__SvelteComponent_;