///<reference types="svelte" />
;
  import { onMount, tick } from 'svelte';
  import Count from '../components/Count.svelte';
  import Field from '../components/Field.svelte';
  import IconButton from '../components/IconButton.svelte';
  import MenuItem from '../components/MenuItem.svelte';
  import { app } from '../state/app.ts';
  import { consoleLineCounts, consoleMatches, filterConsole } from './consoles.ts';
  import { logFilters, suggestFilters, USEFUL_LINES } from './log-filters.svelte.ts';


  interface Props {
    id: string;
    /** What it held when it was last open. */
    initial: string;
    onChange: (text: string) => void;
    onClose: () => void;
  };function $$render() {



  let { id, initial, onChange, onClose }: Props = $props();

  /** Long enough to have stopped typing. */
  const REMEMBER_MS = 1_200;

  // svelte-ignore state_referenced_locally (the bar is made anew for another console)
  let text = $state(initial);
  let listing = $state(false);
  let picked = $state(-1);
  let field: HTMLInputElement | HTMLTextAreaElement | undefined = $state();
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** Raised after the console has taken a new filter. */
  let filtered = $state(0);
  const counts = $derived.by(() => {
    void filtered;
    void app.consoleChars[id];
    return consoleLineCounts(id);
  });
  const suggestions = $derived.by(() => {
    if (!listing) return [];
    void app.consoleChars[id];
    return suggestFilters(logFilters.history, text, (filter) => consoleMatches(id, filter, USEFUL_LINES));
  });
  const summary = $derived(text ? `${counts.visible} of ${counts.total} lines` : `${counts.total} lines`);

   function focus() {
    field?.focus();
    field?.select();
  }

  function remember() {
    clearTimeout(timer);
    logFilters.remember(text, consoleLineCounts(id).visible);
  }

  function filter() {
    filterConsole(id, text);
    filtered += 1;
    onChange(text);
    listing = true;
    picked = -1;
    clearTimeout(timer);
    timer = setTimeout(remember, REMEMBER_MS);
  }

  async function choose(suggestion: string) {
    text = suggestion;
    filter();
    listing = false;
    await tick();
    remember();
  }

  function close() {
    remember();
    onClose();
  }

  function onkeydown(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const suggestion = suggestions[picked];
    if (step) {
      const places = suggestions.length + 1;
      if (!listing) listing = true;
      else picked = ((picked + 1 + step + places) % places) - 1;
    } else if (suggestion && (event.key === 'Enter' || event.key === 'Tab')) void choose(suggestion);
    else if (event.key === 'Enter') {
      listing = false;
      remember();
    } else if (event.key === 'Escape') {
      if (suggestions.length > 0) listing = false;
      else close();
    } else return;
    event.preventDefault();
    event.stopPropagation();
  }

  // Two checkouts may share a console: the bar left takes its filter back before this one sets its own.
  onMount(() => {
    filterConsole(id, text);
    filtered += 1;
    return () => {
      clearTimeout(timer);
      filterConsole(id, '');
    };
  });
;
async () => {


 { svelteHTML.createElement("div", { "class":`log-bar`,});
   { svelteHTML.createElement("div", { "class":`filter-field`,});
     { const $$_dleiF2C = __sveltets_2_ensureComponent(Field); const $$_dleiF2 = new $$_dleiF2C({ target: __sveltets_2_any(), props: {                            "size":`small`,"icon":`filter`,element:field,value:text,"placeholder":`Show lines containing`,"role":`combobox`,"aria-label":`Show lines containing`,"aria-expanded":suggestions.length > 0,"aria-controls":`log-filters`,"aria-activedescendant":picked >= 0 ? `log-filter-${picked}` : undefined,"oninput":filter,"onfocus":() => (listing = true),"onblur":() => {
        listing = false;
        remember();
      },onkeydown,}});/*Ωignore_startΩ*/() => field = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF2.$$bindings = 'element';/*Ωignore_startΩ*/() => text = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF2.$$bindings = 'value';}
    if(suggestions.length > 0){
       { svelteHTML.createElement("div", {     "id":`log-filters`,"class":`suggestions glass`,"role":`listbox`,});
            for(let suggestion of __sveltets_2_ensureArray(suggestions)){let at = 1;suggestion;
           { const $$_metIuneM3C = __sveltets_2_ensureComponent(MenuItem); new $$_metIuneM3C({ target: __sveltets_2_any(), props: {                 "id":`log-filter-${at}`,"role":`option`,"aria-selected":at === picked,"label":suggestion,"class":{ active: at === picked },"tabindex":-1,"onpointerenter":() => (picked = at),"onpointerdown":(event) => {
              // The field keeps the keyboard.
              event.preventDefault();
              void choose(suggestion);
            },}});}
        }
       }
    }
   }
   { const $$_tnuoC1C = __sveltets_2_ensureComponent(Count); new $$_tnuoC1C({ target: __sveltets_2_any(), props: {    "text":summary,"none":text !== '' && counts.visible === 0,}});}
   { const $$_nottuBnocI1C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI1C({ target: __sveltets_2_any(), props: {      "icon":`close`,"label":`Close  ⎋`,"onclick":close,}});}
 }


};
return { props: {} as any as Props, exports: {} as any as { focus: typeof focus }, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const ConsoleFilter__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type ConsoleFilter__SvelteComponent_ = ReturnType<typeof ConsoleFilter__SvelteComponent_>;
/*Ωignore_endΩ*/export default ConsoleFilter__SvelteComponent_;