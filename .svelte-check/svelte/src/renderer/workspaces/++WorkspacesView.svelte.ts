///<reference types="svelte" />
;
  import ContextMenu, { type ContextMenuItem } from '../components/ContextMenu.svelte';
  import Icon from '../components/Icon.svelte';
  import IconButton from '../components/IconButton.svelte';
  import { app } from '../state/app.ts';
  import type { WorkspaceGroup } from '../state/workspaces.svelte.ts';
function $$render() {


  let menu = $state.raw<{ x: number; y: number; items: ContextMenuItem[] } | null>(null);

  const initial = (name: string) => /[a-z0-9]/i.exec(name)?.[0].toUpperCase() ?? '?';

  function openMenu(event: MouseEvent, group: WorkspaceGroup) {
    event.preventDefault();
    const items = [{ label: 'Close Project', run: () => app.closeWorkspace(group.entry.path) }];
    menu = { x: event.clientX, y: event.clientY, items };
  }
;
async () => {


 { svelteHTML.createElement("div", { "class":`workspaces`,});
     for(let group of __sveltets_2_ensureArray(app.workspaceTree)){group.entry.path;
     { svelteHTML.createElement("section", {   "class":['workspace', { current: group.current }],"aria-label":group.name,});
      
       { svelteHTML.createElement("div", {   "class":`head one-ring`,"oncontextmenu":(event) => openMenu(event, group),});
         { svelteHTML.createElement("button", {           "type":`button`,"class":`open`,"title":group.entry.path,"aria-current":group.current || undefined,"onclick":() => app.openInWorkspace(group.entry),});
           { svelteHTML.createElement("span", { "class":`tile`,});initial(group.name); }
           { svelteHTML.createElement("span", { "class":`head-name cut`,});group.name; }
         }
         { const $$_nottuBnocI3C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI3C({ target: __sveltets_2_any(), props: {         "icon":`close`,"iconSize":14,"label":`Close ${group.name}`,"onclick":() => app.closeWorkspace(group.entry.path),}});}
       }
     }
  }
   { svelteHTML.createElement("button", {     "type":`button`,"class":`open-project-row`,"onclick":() => app.openFolderDialog(),});
     { const $$_nocI2C = __sveltets_2_ensureComponent(Icon); new $$_nocI2C({ target: __sveltets_2_any(), props: {    "name":`folder-open`,"size":16,}});}
     
   }
 }

if(menu){
   { const $$_uneMtxetnoC0C = __sveltets_2_ensureComponent(ContextMenu); new $$_uneMtxetnoC0C({ target: __sveltets_2_any(), props: {   ...menu,"onClose":() => (menu = null),}});}
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const WorkspacesView__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type WorkspacesView__SvelteComponent_ = ReturnType<typeof WorkspacesView__SvelteComponent_>;
/*Ωignore_endΩ*/export default WorkspacesView__SvelteComponent_;