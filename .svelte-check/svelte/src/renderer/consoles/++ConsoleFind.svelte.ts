///<reference types="svelte" />
;
  import { onMount } from 'svelte';
  import FindFields, { type SearchDirection } from '../components/FindFields.svelte';
  import { matchSummary, NO_MATCHES } from '../terminals/search.ts';
  import { clearConsoleSearch, onConsoleFound, searchConsole } from './consoles.ts';
  import type { LogTools } from './log-tools.svelte.ts';


  interface Props {
    id: string;
    /** What it held when it was last open. */
    initial: LogTools['find'];
    onChange: (find: LogTools['find']) => void;
    onClose: () => void;
  };function $$render() {



  let { id, initial, onChange, onClose }: Props = $props();

  // svelte-ignore state_referenced_locally (the bar is made anew for another console)
  const { query: typed, matchCase, wholeWord, regex } = initial;
  let query = $state(typed);
  let options = $state({ caseSensitive: matchCase, wholeWord, regex });
  let found = $state(NO_MATCHES);
  let fields: FindFields;

   function focus() {
    fields.focus();
  }

  function search(direction: SearchDirection) {
    found = searchConsole(id, query, direction, options);
    const { caseSensitive, wholeWord, regex } = options;
    onChange({ query, matchCase: caseSensitive, wholeWord, regex });
  }

  onMount(() => {
    const stop = onConsoleFound(id, (now) => (found = now));
    if (query) search('next');
    return () => {
      stop();
      clearConsoleSearch(id);
    };
  });
;
async () => {


 { svelteHTML.createElement("div", {   "class":`log-bar`,"role":`search`,});
   { const $$_sdleiFdniF1C = __sveltets_2_ensureComponent(FindFields); const $$_sdleiFdniF1 = new $$_sdleiFdniF1C({ target: __sveltets_2_any(), props: {             query,options,"summary":matchSummary(query, found),"none":query !== '' && found.count === 0,"placeholder":`Find in output`,"onSearch":search,onClose,}});fields = $$_sdleiFdniF1;/*Ωignore_startΩ*/() => query = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_sdleiFdniF1.$$bindings = 'query';/*Ωignore_startΩ*/() => options = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_sdleiFdniF1.$$bindings = 'options';}
 }
};
return { props: {} as any as Props, exports: {} as any as { focus: typeof focus }, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const ConsoleFind__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type ConsoleFind__SvelteComponent_ = ReturnType<typeof ConsoleFind__SvelteComponent_>;
/*Ωignore_endΩ*/export default ConsoleFind__SvelteComponent_;