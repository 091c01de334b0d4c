///<reference types="svelte" />
;
  import { tick } from 'svelte';
  import type { FileBox, Listing } from '../../shared/dialogs.ts';
  import Button from '../components/Button.svelte';
  import Empty from '../components/Empty.svelte';
  import Field from '../components/Field.svelte';
  import Icon from '../components/Icon.svelte';
  import IconButton from '../components/IconButton.svelte';
  import Sheet from '../components/Sheet.svelte';


  interface Props {
    ask: FileBox;
    listing: Listing | null;
    list: (folder: string) => void;
    answer: (paths: string[] | null) => void;
  };function $$render() {



  let { ask, listing, list, answer }: Props = $props();

  let typed = $state<string | null>(null);
  // svelte-ignore state_referenced_locally (each question has a dialog of its own)
  let name = $state(ask.name ?? '');
  let chosen = $state.raw<string[]>([]);
  /** The folder typed is to be the answer, once it is known to be there. */
  let answersTyped = false;
  let rows = $state<HTMLElement>();

  const hiddenWanted = $derived((typed ?? '').split('/').at(-1)!.startsWith('.'));
  const entries = $derived(
    (listing?.entries ?? []).filter(
      (entry) =>
        (hiddenWanted || !entry.name.startsWith('.')) && (entry.folder || (ask.pick !== 'folder' && fits(entry.name))),
    ),
  );
  const path = (entry: string) => `${listing!.folder.replace(/\/$/, '')}/${entry}`;
  const fits = (file: string) => !ask.endings || ask.endings.some((ending) => file.toLowerCase().endsWith(ending));

  const result = $derived.by(() => {
    if (!listing || listing.error) return null;
    if (ask.pick === 'new file') return name.trim() && !name.includes('/') ? [path(name.trim())] : null;
    if (chosen.length) return chosen.map(path);
    return ask.pick === 'folder' ? [listing.folder] : null;
  });

  $effect(() => list(ask.folder));

  // A new folder begins with nothing chosen, and with the keyboard in its list.
  $effect(() => {
    if (!listing) return;
    if (answersTyped && !listing.error) return answer([listing.folder]);
    answersTyped = false;
    typed = null;
    chosen = [];
    if (document.activeElement?.tagName !== 'INPUT') void tick().then(() => row(0)?.focus());
  });

  const row = (index: number) => rows?.querySelectorAll<HTMLElement>('[role=option]')[index];

  function choose(entry: Listing['entries'][number], event: MouseEvent | KeyboardEvent) {
    if (ask.pick === 'new file' && !entry.folder) name = entry.name;
    if (entry.folder !== (ask.pick === 'folder')) chosen = [];
    else if (!ask.several || !(event.ctrlKey || event.metaKey)) chosen = [entry.name];
    else if (chosen.includes(entry.name)) chosen = chosen.filter((other) => other !== entry.name);
    else chosen = [...chosen, entry.name];
  }

  /** What is typed goes before what is listed below it. */
  function confirm() {
    answersTyped = ask.pick === 'folder' && !!typed && typed !== listing?.folder;
    if (answersTyped) list(typed!);
    else answer(result);
  }

  function enter(entry: Listing['entries'][number]) {
    if (entry.folder) list(path(entry.name));
    else if (ask.pick === 'file') answer([path(entry.name)]);
  }

  function goTo(index: number, event: KeyboardEvent) {
    row(index)?.focus();
    if (!ask.several) choose(entries[index]!, event);
  }

  function onRowKey(event: KeyboardEvent, index: number) {
    const step = { ArrowDown: 1, ArrowUp: -1, PageDown: 10, PageUp: -10 }[event.key];
    if (step) goTo(Math.max(0, Math.min(entries.length - 1, index + step)), event);
    else if (event.key === 'Enter') enter(entries[index]!);
    else if (event.key === ' ') choose(entries[index]!, event);
    else if (event.key === 'Backspace' && listing?.parent) list(listing.parent);
    else if (event.key.length === 1 && !event.ctrlKey && !event.metaKey) {
      const after = [...entries.keys()].map((offset) => (index + 1 + offset) % entries.length);
      const found = after.find((at) => entries[at]!.name.toLowerCase().startsWith(event.key.toLowerCase()));
      if (found !== undefined) goTo(found, event);
    } else return;
    event.preventDefault();
  }
;
async () => {


 { const $$_teehS0C = __sveltets_2_ensureComponent(Sheet); new $$_teehS0C({ target: __sveltets_2_any(), props: {       children:() => { return __sveltets_2_any(0); },"title":ask.title,"size":`fit`,"scrimCloses":false,"onClose":() => answer(null),}});
   { svelteHTML.createElement("div", { "class":`picker`,});
     { svelteHTML.createElement("div", { "class":`place`,});
       { const $$_nottuBnocI3C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI3C({ target: __sveltets_2_any(), props: {         "icon":`up`,"label":`The folder above`,"disabled":!listing?.parent,"onclick":() => listing?.parent && list(listing.parent),}});}
       { svelteHTML.createElement("div", { "class":`path`,});
         { const $$_dleiF4C = __sveltets_2_ensureComponent(Field); const $$_dleiF4 = new $$_dleiF4C({ target: __sveltets_2_any(), props: {         "code":true,"aria-label":`Folder`,value:__sveltets_2_get_set_binding(() => typed ?? listing?.folder ?? '',(text) => (typed = text)),"onkeydown":(event) => event.key === 'Enter' && (typed ? list(typed) : result && confirm()),}});$$_dleiF4.$$bindings = 'value';}
       }
     }
     { const $$_div2 = svelteHTML.createElement("div", {        "class":`rows`,"role":`listbox`,"aria-label":`Contents`,"aria-multiselectable":ask.several,});rows = $$_div2;
          for(let entry of __sveltets_2_ensureArray(entries)){let index = 1;entry.name;
         { svelteHTML.createElement("div", {               "class":['list-row', { selected: chosen.includes(entry.name), dimmed: entry.name.startsWith('.') }],"role":`option`,"aria-selected":chosen.includes(entry.name),"tabindex":index === 0 ? 0 : -1,"onclick":(event) => choose(entry, event),"ondblclick":() => enter(entry),"onkeydown":(event) => onRowKey(event, index),});
           { const $$_nocI4C = __sveltets_2_ensureComponent(Icon); new $$_nocI4C({ target: __sveltets_2_any(), props: {    "name":entry.folder ? 'folder' : 'file',"size":16,}});}
           { svelteHTML.createElement("span", { "class":`cut`,});entry.name; }
         }
      }
        if(listing){
           { const $$_ytpmE3C = __sveltets_2_ensureComponent(Empty); new $$_ytpmE3C({ target: __sveltets_2_any(), props: {   "title":listing.error ?? (ask.pick === 'folder' ? 'No folders in here' : 'Nothing to choose in here'),}});}
        }
      
     }
    if(ask.pick === 'new file'){
       { const $$_dleiF2C = __sveltets_2_ensureComponent(Field); const $$_dleiF2 = new $$_dleiF2C({ target: __sveltets_2_any(), props: {      "size":`dialog`,"aria-label":`Name`,value:name,}});/*Ωignore_startΩ*/() => name = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF2.$$bindings = 'value';}
    }
     { svelteHTML.createElement("div", { "class":`answers`,});
       { const $$_nottuB3C = __sveltets_2_ensureComponent(Button); new $$_nottuB3C({ target: __sveltets_2_any(), props: {   children:() => { return __sveltets_2_any(0); },"size":`dialog`,"onclick":() => answer(null),}});  Button}
       { const $$_nottuB3C = __sveltets_2_ensureComponent(Button); new $$_nottuB3C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"size":`dialog`,"primary":true,"disabled":!result,"onclick":confirm,}});ask.button; Button}
     }
   }
 Sheet}


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const FileDialog__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type FileDialog__SvelteComponent_ = ReturnType<typeof FileDialog__SvelteComponent_>;
/*Ωignore_endΩ*/export default FileDialog__SvelteComponent_;