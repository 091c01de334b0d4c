///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import Icon from './Icon.svelte';

 type $$ComponentProps =  { text: string; children?: Snippet };function $$render() {


  let { text, children }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();
;
async () => {


 { svelteHTML.createElement("div", {   "class":`failure`,"role":`alert`,});
   { svelteHTML.createElement("span", { "class":`sign`,}); { const $$_nocI2C = __sveltets_2_ensureComponent(Icon); new $$_nocI2C({ target: __sveltets_2_any(), props: {    "name":`problem`,"size":16,}});} }
   { svelteHTML.createElement("p", {});text; }
  ;__sveltets_2_ensureSnippet(children?.());
 }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Failure__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Failure__SvelteComponent_ = ReturnType<typeof Failure__SvelteComponent_>;
/*Ωignore_endΩ*/export default Failure__SvelteComponent_;