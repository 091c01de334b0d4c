///<reference types="svelte" />
;
  import { agentById } from '../../shared/agents.ts';
  import FileMark from '../files/FileMark.svelte';
  import { nameOf } from '../files/paths.ts';
  import Icon from '../components/Icon.svelte';
  import { app } from '../state/app.ts';
  import type { DocumentTab } from '../editor/documents.ts';


  interface Props {
    id: string;
    kind: 'file' | 'terminal';
    tab: DocumentTab | undefined;
    dirty: boolean;
  };function $$render() {



  let { id, kind, tab, dirty }: Props = $props();

  const shell = $derived(kind === 'terminal');
  const resuming = $derived(shell && app.pendingShells.get(id)?.agent === 'claude');
  const agentId = $derived(shell ? app.terminalAgents.get(id) : undefined);
  const agent = $derived(agentId === undefined ? null : agentById(agentId));
;
async () => {


if(tab?.kind === 'file'){
   { svelteHTML.createElement("span", { "class":['badge', { dirty }],});
     { svelteHTML.createElement("span", { "class":`file`,}); { const $$_kraMeliF2C = __sveltets_2_ensureComponent(FileMark); new $$_kraMeliF2C({ target: __sveltets_2_any(), props: {  "name":nameOf(tab.path),}});} }
    if(dirty){ { svelteHTML.createElement("span", {   "class":`mark unsaved corner`,"title":`Unsaved changes`,}); }}
   }
} else if (dirty){
   { svelteHTML.createElement("span", {   "class":`mark unsaved`,"title":`Unsaved changes`,}); }
} else if (tab?.kind === 'note'){
   { const $$_nocI0C = __sveltets_2_ensureComponent(Icon); new $$_nocI0C({ target: __sveltets_2_any(), props: {    "name":`notes`,"size":13,}});}
} else if (tab?.kind === 'review'){
   { const $$_nocI0C = __sveltets_2_ensureComponent(Icon); new $$_nocI0C({ target: __sveltets_2_any(), props: {    "name":`pull-request`,"size":13,}});}
} else if (resuming){
   { svelteHTML.createElement("span", {   "class":`agent-mark claude waiting`,"title":`Resuming Claude Code`,}); { const $$_nocI1C = __sveltets_2_ensureComponent(Icon); new $$_nocI1C({ target: __sveltets_2_any(), props: {    "name":`claude`,"size":13,}});} }
} else if (agent){
   { svelteHTML.createElement("span", {   "class":['agent-mark', agent.id],"title":`${agent.name} is working in this shell`,});
     { const $$_nocI1C = __sveltets_2_ensureComponent(Icon); new $$_nocI1C({ target: __sveltets_2_any(), props: {    "name":agent.icon,"size":13,}});}
   }
} else if (agentId !== undefined){
   { svelteHTML.createElement("span", {   "class":`mark terminal`,"title":`A coding agent is working in this shell`,}); }
} else if (shell || tab){
   { svelteHTML.createElement("span", { "class":['mark', shell ? 'terminal' : tab?.kind],}); }
}


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const TabMark__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type TabMark__SvelteComponent_ = ReturnType<typeof TabMark__SvelteComponent_>;
/*Ωignore_endΩ*/export default TabMark__SvelteComponent_;