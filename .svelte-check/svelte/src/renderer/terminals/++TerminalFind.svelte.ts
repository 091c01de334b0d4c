///<reference types="svelte" />
;
  import { tick } from 'svelte';
  import FindFields, { type SearchDirection } from '../components/FindFields.svelte';
  import type { SearchOptions } from '../components/MatchToggles.svelte';
  import { matchSummary, NO_MATCHES } from './search.ts';
  import {
    clearTerminalSearch,
    focusTerminal,
    onTerminalFound,
    searchTerminal,
    terminalSelection,
  } from './sessions.ts';

 type $$ComponentProps =  { id: string };function $$render() {


  let { id }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  let open = $state(false);
  let query = $state('');
  let options = $state<SearchOptions>({ caseSensitive: false, wholeWord: false, regex: false });
  let found = $state(NO_MATCHES);
  let fields: FindFields | undefined = $state();

   async function show() {
    const selected = terminalSelection(id);
    if (selected && !selected.includes('\n')) query = selected;
    open = true;
    if (query) search('next');
    await tick();
    fields?.focus();
  }

  function search(direction: SearchDirection) {
    found = searchTerminal(id, query, direction, options);
  }

  function close() {
    open = false;
    found = NO_MATCHES;
    clearTerminalSearch(id);
    focusTerminal(id);
  }

  // What is found changes with what is printed, and with the size.
  $effect(() => (open ? onTerminalFound(id, (now) => (found = now)) : undefined));

  // The terminal may outlive this view.
  $effect(() => {
    const searched = id;
    return () => clearTerminalSearch(searched);
  });
;
async () => {


if(open){
   { svelteHTML.createElement("div", {   "class":`find glass`,"role":`search`,});
     { const $$_sdleiFdniF1C = __sveltets_2_ensureComponent(FindFields); const $$_sdleiFdniF1 = new $$_sdleiFdniF1C({ target: __sveltets_2_any(), props: {            query,options,"summary":matchSummary(query, found),"none":query !== '' && found.count === 0,"onSearch":search,"onClose":close,}});fields = $$_sdleiFdniF1;/*Ωignore_startΩ*/() => query = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_sdleiFdniF1.$$bindings = 'query';/*Ωignore_startΩ*/() => options = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_sdleiFdniF1.$$bindings = 'options';}
   }
}


};
return { props: {} as any as $$ComponentProps, exports: {} as any as { show: typeof show }, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const TerminalFind__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type TerminalFind__SvelteComponent_ = ReturnType<typeof TerminalFind__SvelteComponent_>;
/*Ωignore_endΩ*/export default TerminalFind__SvelteComponent_;