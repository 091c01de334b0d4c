///<reference types="svelte" />
;
  import Empty from '../components/Empty.svelte';
  import { app } from '../state/app.ts';
  import ConsoleFilter from './ConsoleFilter.svelte';
  import ConsoleFind from './ConsoleFind.svelte';
  import { logTools } from './log-tools.svelte.ts';
  import { closeBar, logKey, openBar, takeWanted } from './log-view.svelte.ts';
  import OutputConsole from './OutputConsole.svelte';
function $$render() {


  const tools = $derived(logTools.of(logKey()));
  let log: HTMLElement;
  let find: ConsoleFind | undefined = $state();
  let filter: ConsoleFilter | undefined = $state();

  $effect(() => {
    if (find && takeWanted('find')) find.focus();
    if (filter && takeWanted('filter')) filter.focus();
  });

  /** Only for keys pressed in this panel: elsewhere the chord finds something else. */
  function onkeydown(event: KeyboardEvent) {
    const isFind =
      event.key.toLowerCase() === 'f' && (event.metaKey || event.ctrlKey) && !event.shiftKey && !event.altKey;
    if (!isFind || app.activeConsoleEmpty || !log.closest('.bottom-slot')?.contains(event.target as Node)) return;
    event.preventDefault();
    event.stopPropagation();
    openBar('find');
  }
;
async () => {


 { svelteHTML.createElement("svelte:window", {  "onkeydowncapture":onkeydown,});}

 { const $$_div0 = svelteHTML.createElement("div", {   "class":`log`,});log = $$_div0;
  logKey(); {
    if(tools.filtering){
       { const $$_retliFelosnoC1C = __sveltets_2_ensureComponent(ConsoleFilter); const $$_retliFelosnoC1 = new $$_retliFelosnoC1C({ target: __sveltets_2_any(), props: {          "id":app.runSessionId,"initial":tools.filter,"onChange":(text) => logTools.set(logKey(), { filter: text }),"onClose":() => closeBar('filter'),}});filter = $$_retliFelosnoC1;}
    }
    if(tools.finding && !app.activeConsoleEmpty){
       { const $$_dniFelosnoC1C = __sveltets_2_ensureComponent(ConsoleFind); const $$_dniFelosnoC1 = new $$_dniFelosnoC1C({ target: __sveltets_2_any(), props: {          "id":app.runSessionId,"initial":tools.find,"onChange":(change) => logTools.set(logKey(), { find: change }),"onClose":() => closeBar('find'),}});find = $$_dniFelosnoC1;}
    }
  }
   { svelteHTML.createElement("div", { "class":['output', { hidden: app.activeConsoleEmpty }],});
     { const $$_elosnoCtuptuO2C = __sveltets_2_ensureComponent(OutputConsole); new $$_elosnoCtuptuO2C({ target: __sveltets_2_any(), props: {  "id":app.runSessionId,}});}
   }
  if(app.activeConsoleEmpty){ { const $$_ytpmE1C = __sveltets_2_ensureComponent(Empty); new $$_ytpmE1C({ target: __sveltets_2_any(), props: {  "title":`No output`,}});}}
 }


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const LogView__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type LogView__SvelteComponent_ = ReturnType<typeof LogView__SvelteComponent_>;
/*Ωignore_endΩ*/export default LogView__SvelteComponent_;