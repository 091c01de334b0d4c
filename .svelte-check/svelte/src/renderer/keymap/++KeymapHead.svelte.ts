///<reference types="svelte" />
;
  import Button from '../components/Button.svelte';
  import Field from '../components/Field.svelte';
  import { keymap } from './keymap.svelte.ts';

 type $$ComponentProps =  { filter?: string };function $$render() {


  let { filter = $bindable('') }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props()/*Ωignore_startΩ*/;filter;/*Ωignore_endΩ*/;

  const count = $derived(keymap.changed);
;
async () => {


 { svelteHTML.createElement("div", {});
   { const $$_dleiF1C = __sveltets_2_ensureComponent(Field); const $$_dleiF1 = new $$_dleiF1C({ target: __sveltets_2_any(), props: {            "class":`filter`,"size":`small`,"icon":`search`,"placeholder":`Filter`,"aria-label":`Filter`,value:filter,}});/*Ωignore_startΩ*/() => filter = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF1.$$bindings = 'value';}
 }
 { const $$_nottuB0C = __sveltets_2_ensureComponent(Button); new $$_nottuB0C({ target: __sveltets_2_any(), props: {       children:() => { return __sveltets_2_any(0); },"size":`small`,"class":`reset-all`,"disabled":count === 0,"onclick":() => keymap.resetAll(),}});
   count > 0 ? ` (${count})` : '';
 Button}


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings('filter'), slots: {}, events: {} }}
const KeymapHead__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type KeymapHead__SvelteComponent_ = ReturnType<typeof KeymapHead__SvelteComponent_>;
/*Ωignore_endΩ*/export default KeymapHead__SvelteComponent_;