///<reference types="svelte" />
;
  import Button from '../components/Button.svelte';
  import Icon from '../components/Icon.svelte';
  import { app } from '../state/app.ts';
  import type { PaneGroup } from '../state/layout-tree.ts';
  import { tabViews } from '../views.ts';

 type $$ComponentProps =  { group: PaneGroup };function $$render() {
  const resuming/*Ωignore_positionΩ*/ = ()/*Ωignore_startΩ*/: ReturnType<import('svelte').Snippet>/*Ωignore_endΩ*/ => { async ()/*Ωignore_positionΩ*/ => {
   { svelteHTML.createElement("span", { "class":`claude`,}); { const $$_nocI1C = __sveltets_2_ensureComponent(Icon); new $$_nocI1C({ target: __sveltets_2_any(), props: {    "name":`claude`,"size":20,}});} }
   { svelteHTML.createElement("p", {});  }
};return __sveltets_2_any(0)};

  let { group }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  const front = $derived(group.items.find((item) => item.id === group.activeId) ?? null);
  const shellId = $derived(front?.kind === 'terminal' ? front.id : null);
  const tab = $derived(front?.kind === 'file' ? (app.tabs.find((open) => open.id === front.id) ?? null) : null);
  const codeId = $derived(tab?.kind === 'file' && tab.error === undefined ? tab.id : null);
  const editorWanted = $derived(
    group.items.some(
      (item) => item.kind === 'file' && app.tabs.some((open) => open.id === item.id && open.kind === 'file'),
    ),
  );
  const pending = $derived(shellId === null ? undefined : app.pendingShells.get(shellId));

  const Shell = $derived(tabViews.terminal);
  const Editor = $derived(tabViews.file);
  const View = $derived(tab && tab.kind !== 'file' ? tabViews[tab.kind] : undefined);
;
async () => {




if(!front){
   { svelteHTML.createElement("div", { "class":`note`,});
     { svelteHTML.createElement("div", { "class":`choices`,});
       { const $$_nottuB2C = __sveltets_2_ensureComponent(Button); new $$_nottuB2C({ target: __sveltets_2_any(), props: {   children:() => { return __sveltets_2_any(0); },"icon":`terminal`,"onclick":() => app.newTerminalInPane(group.id),}});  Button}
      if(app.isSplit){ { const $$_nottuB2C = __sveltets_2_ensureComponent(Button); new $$_nottuB2C({ target: __sveltets_2_any(), props: { children:() => { return __sveltets_2_any(0); },"bare":true,"onclick":() => app.closePane(group.id),}});  Button}}
     }
   }
} else if (pending){
   { svelteHTML.createElement("div", {   "class":`note`,"role":`status`,});
    if(pending.agent === 'claude'){
      ;__sveltets_2_ensureSnippet(resuming());
    }else{
       { const $$_nocI1C = __sveltets_2_ensureComponent(Icon); new $$_nocI1C({ target: __sveltets_2_any(), props: {    "name":`terminal`,"size":20,}});}
       { svelteHTML.createElement("p", {});  }
    }
   }
} else if (shellId !== null){
  shellId; {
     { const $$_llehS0C = __sveltets_2_ensureComponent(Shell); new $$_llehS0C({ target: __sveltets_2_any(), props: {    "id":shellId,"groupId":group.id,}});}
  }
   { svelteHTML.createElement("div", { "class":['note', 'veil', { gone: !app.resumingShells.has(shellId) }],});;__sveltets_2_ensureSnippet(resuming()); }
} else if (tab?.error !== undefined){
   { svelteHTML.createElement("div", {   "class":`note`,"role":`alert`,});
     { svelteHTML.createElement("p", { "class":`error`,});tab.error; }
     { svelteHTML.createElement("p", { "class":`path`,});tab.path; }
   }
} else if (tab && View){
  tab.id; {
     { const $$_weiV0C = __sveltets_2_ensureComponent(View); new $$_weiV0C({ target: __sveltets_2_any(), props: {    "id":tab.id,"groupId":group.id,}});}
  }
}

if(editorWanted && Editor){
   { svelteHTML.createElement("div", {   "class":['slot', { hidden: codeId === null }],"inert":codeId === null,});
     { const $$_rotidE1C = __sveltets_2_ensureComponent(Editor); new $$_rotidE1C({ target: __sveltets_2_any(), props: {    "id":codeId,"groupId":group.id,}});}
   }
}


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const PaneBody__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type PaneBody__SvelteComponent_ = ReturnType<typeof PaneBody__SvelteComponent_>;
/*Ωignore_endΩ*/export default PaneBody__SvelteComponent_;