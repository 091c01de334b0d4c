///<reference types="svelte" />
;
  import Empty from '../components/Empty.svelte';
  import { isFixed, keymap } from './keymap.svelte.ts';
  import KeymapRow from './KeymapRow.svelte';
  import { clashMessages, listActions } from './listing.ts';

 type $$ComponentProps =  { filter: string };function $$render() {


  let { filter }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  const groups = $derived(listActions(keymap, filter));
  const clashes = $derived(clashMessages(keymap));
;
async () => {


   for(let { category, actions } of __sveltets_2_ensureArray(groups)){category;
   { svelteHTML.createElement("section", {});
     { svelteHTML.createElement("h3", {});category; }
       for(let action of __sveltets_2_ensureArray(actions)){action.id;
       { const $$_woRpamyeK1C = __sveltets_2_ensureComponent(KeymapRow); new $$_woRpamyeK1C({ target: __sveltets_2_any(), props: {     action,"fixed":isFixed(action),"clash":clashes.get(action.id),}});}
    }
   }
}
   { const $$_ytpmE0C = __sveltets_2_ensureComponent(Empty); new $$_ytpmE0C({ target: __sveltets_2_any(), props: {  "title":`No results`,}});}



};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const KeymapPage__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type KeymapPage__SvelteComponent_ = ReturnType<typeof KeymapPage__SvelteComponent_>;
/*Ωignore_endΩ*/export default KeymapPage__SvelteComponent_;