///<reference types="svelte" />
;
  import IconButton from '../components/IconButton.svelte';
  import type { IconName } from '../components/icons.ts';
  import { app } from '../state/app.ts';
  import type { DockSide, SideView } from '../state/docks.svelte.ts';
  import type { BottomView } from '../state/sections.ts';
  import { bottomViews, sideViews } from '../views.ts';

 type $$ComponentProps =  { side: DockSide };function $$render() {
 const sideButton/*Ωignore_positionΩ*/ = (id: SideView, icon: IconName, label: string, dot: typeof changes = null)/*Ωignore_startΩ*/: ReturnType<import('svelte').Snippet>/*Ωignore_endΩ*/ => { async ()/*Ωignore_positionΩ*/ => {
  if(sideViews[id]){
     { const $$_nottuBnocI0C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI0C({ target: __sveltets_2_any(), props: {              icon,label,dot,"size":`stripe`,"class":`stripe-button`,"data-tour":`tool-${id}`,"pressed":app.isSideOpen(id),"onclick":() => app.toggleSide(id),}});}
  }
};return __sveltets_2_any(0)};

  let { side }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  const allBottom: { id: BottomView; icon: IconName; label: string }[] = [
    { id: 'run', icon: 'log', label: 'Ledgra' },
    { id: 'find', icon: 'search', label: 'Find' },
    { id: 'git', icon: 'branch', label: 'Git' },
  ];
  const bottom = allBottom.filter(({ id }) => bottomViews[id]);
  const inChats = $derived(app.activeChatId !== null);
  const changes = $derived(app.hasConflicts ? 'danger' : app.changedCount > 0 ? 'accent' : null);
;
async () => {




 { svelteHTML.createElement("nav", {   "class":['stripe', side],"aria-label":side === 'left' ? 'Tool windows' : 'Project tool windows',});
  if(side === 'left'){
     { const $$_nottuBnocI1C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI1C({ target: __sveltets_2_any(), props: {               "icon":`worktrees`,"label":`Workspaces`,"size":`stripe`,"class":`stripe-button`,"data-tour":`tool-worktrees`,"pressed":app.isSideOpen('worktrees') && !inChats,"onclick":() => app.toggleWorkspaces(),}});}
     { svelteHTML.createElement("div", { "class":`foot`,});
         for(let { id, icon, label } of __sveltets_2_ensureArray(bottom)){id;
         { const $$_nottuBnocI2C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI2C({ target: __sveltets_2_any(), props: {             icon,label,"size":`stripe`,"class":`stripe-button`,"data-tour":`tool-${id}`,"pressed":id === 'find' ? app.findPopupOpen : app.panelVisible && app.bottomView === id,"onclick":() => (id === 'find' ? app.openFindInFiles() : app.toggleBottom(id)),}});}
      }
       { svelteHTML.createElement("hr", {});}
       { const $$_nottuBnocI2C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI2C({ target: __sveltets_2_any(), props: {               "icon":`settings`,"label":`Settings`,"size":`stripe`,"class":`stripe-button`,"data-tour":`settings`,"pressed":app.settingsOpen,"onclick":() => (app.settingsOpen = true),}});}
     }
  }else{
    ;__sveltets_2_ensureSnippet(sideButton('files', 'folder', 'Project'));
    ;__sveltets_2_ensureSnippet(sideButton('commit', 'commit', 'Commit', changes));
    ;__sveltets_2_ensureSnippet(sideButton('notes', 'notes', 'Notes'));
  }
 }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const ToolStripe__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type ToolStripe__SvelteComponent_ = ReturnType<typeof ToolStripe__SvelteComponent_>;
/*Ωignore_endΩ*/export default ToolStripe__SvelteComponent_;