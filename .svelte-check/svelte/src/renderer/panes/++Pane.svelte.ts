///<reference types="svelte" />
;
  import { app } from '../state/app.ts';
  import { previewRect, type PaneGroup } from '../state/layout-tree.ts';
  import { drag } from './drag.svelte.ts';
  import PaneBody from './PaneBody.svelte';
  import TabStrip from './TabStrip.svelte';

 type $$ComponentProps =  { group: PaneGroup };function $$render() {


  let { group }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  const focused = $derived(app.focusedGroupId === group.id);
  const split = $derived(app.isSplit);
  const dropEdge = $derived(drag.edgeFor(group.id));
  const front = $derived(group.items.find((item) => item.id === group.activeId));

  const preview = $derived.by(() => {
    if (dropEdge === null) return '';
    const { left, top, width, height } = previewRect(dropEdge);
    return `left:${left}%;top:${top}%;width:${width}%;height:${height}%`;
  });

  if (app.installedAgents === null) void app.refreshInstalledAgents();
;
async () => {


  { svelteHTML.createElement("section", {        "class":['pane', { focused, split, aimed: dropEdge !== null }],...__sveltets_2_empty({"data-pane-group":group.id}),"aria-label":front?.kind === 'terminal' ? 'Terminal' : 'Editor',"onpointerdowncapture":() => app.focusGroup(group.id),});
  if(app.skin === 'terminal'){
     { svelteHTML.createElement("span", { "class":`box-title`,});front?.kind === 'terminal' ? 'Terminal' : 'Editor'; }
  }
   { const $$_pirtSbaT1C = __sveltets_2_ensureComponent(TabStrip); new $$_pirtSbaT1C({ target: __sveltets_2_any(), props: { group,}});}
   { svelteHTML.createElement("div", {  "class":`body`,...__sveltets_2_empty({"data-pane-body":true}),});
     { const $$_ydoBenaP2C = __sveltets_2_ensureComponent(PaneBody); new $$_ydoBenaP2C({ target: __sveltets_2_any(), props: { group,}});}
    if(drag.active){
       { svelteHTML.createElement("div", { "class":`drop-layer`,});
        if(dropEdge !== null){ { svelteHTML.createElement("div", {   "class":`drop-preview`,"style":preview,}); }}
       }
    }
   }
 }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Pane__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Pane__SvelteComponent_ = ReturnType<typeof Pane__SvelteComponent_>;
/*Ωignore_endΩ*/export default Pane__SvelteComponent_;