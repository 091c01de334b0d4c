///<reference types="svelte" />
;
  import ContextMenu, { type ContextMenuItem } from '../components/ContextMenu.svelte';
  import IconButton from '../components/IconButton.svelte';
  import { actionShortcut } from '../keymap/keymap.svelte.ts';
  import { app } from '../state/app.ts';
  import type { PaneGroup, PaneItem } from '../state/layout-tree.ts';
  import { drag } from './drag.svelte.ts';
  import Tab from './Tab.svelte';
  import { tabMenu } from './tab-menu.ts';

 type $$ComponentProps =  { group: PaneGroup };function $$render() {


  let { group }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  let menu = $state.raw<{ x: number; y: number; items: ContextMenuItem[] } | null>(null);

  const split = $derived(app.isSplit);
  const chattable = $derived(
    app.activeWorktree !== null && app.installedAgents?.some((id) => id === 'claude' || id === 'codex'),
  );
  const dropIndex = $derived(drag.spot?.groupId === group.id ? drag.spot.index : undefined);

  function openMenu(event: MouseEvent, item: PaneItem) {
    event.preventDefault();
    event.stopPropagation();
    app.selectItem(group.id, item.id);
    menu = { x: event.clientX, y: event.clientY, items: tabMenu(group, item) };
  }

  function continueInChat() {
    const front = group.items.find((item) => item.id === group.activeId);
    if (app.activeWorktree) void app.continueInChat(app.activeWorktree, front?.kind === 'terminal' ? front.id : null);
  }
;
async () => {


 { svelteHTML.createElement("header", {   "class":`bar`,...__sveltets_2_empty({"data-pane-tabs":group.id}),});
   { svelteHTML.createElement("div", {   "class":`tabs`,"role":`tablist`,});
        for(let item of __sveltets_2_ensureArray(group.items)){let index = 1;item.id;
      if(dropIndex === index){ { svelteHTML.createElement("span", { "class":`caret`,}); }}
       { const $$_baT2C = __sveltets_2_ensureComponent(Tab); new $$_baT2C({ target: __sveltets_2_any(), props: {         item,index,"groupId":group.id,"active":item.id === group.activeId,"onmenu":(event) => openMenu(event, item),}});}
    }
    if(dropIndex === group.items.length){ { svelteHTML.createElement("span", { "class":`caret`,}); }}
     { const $$_nottuBnocI2C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI2C({ target: __sveltets_2_any(), props: {           "icon":`plus`,"label":`New Terminal`,"shortcut":actionShortcut('pane.terminal'),"class":`new-tab`,"onclick":() => app.newTerminalInPane(group.id),}});}
   }
   { svelteHTML.createElement("div", { "class":`pane-actions`,});
    if(chattable){
       { const $$_nottuBnocI2C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI2C({ target: __sveltets_2_any(), props: {        "icon":`chat`,"label":`Continue in Chat`,"class":`pane-act`,"onclick":continueInChat,}});}
    }
     { const $$_nottuBnocI2C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI2C({ target: __sveltets_2_any(), props: {           "icon":`split-right`,"label":`Split Right`,"shortcut":actionShortcut('pane.splitRight'),"class":`pane-act`,"onclick":() => app.splitPane('right', group.id),}});}
     { const $$_nottuBnocI2C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI2C({ target: __sveltets_2_any(), props: {           "icon":`split-down`,"label":`Split Down`,"shortcut":actionShortcut('pane.splitDown'),"class":`pane-act`,"onclick":() => app.splitPane('bottom', group.id),}});}
    if(split || group.items.length > 0){
       { const $$_nottuBnocI2C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI2C({ target: __sveltets_2_any(), props: {         "icon":`close`,"label":split ? 'Close Pane' : 'Close All Tabs',"class":`pane-act`,"onclick":() => app.closePane(group.id),}});}
    }
   }
 }

if(menu){ { const $$_uneMtxetnoC0C = __sveltets_2_ensureComponent(ContextMenu); new $$_uneMtxetnoC0C({ target: __sveltets_2_any(), props: {   ...menu,"onClose":() => (menu = null),}});}}


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const TabStrip__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type TabStrip__SvelteComponent_ = ReturnType<typeof TabStrip__SvelteComponent_>;
/*Ωignore_endΩ*/export default TabStrip__SvelteComponent_;