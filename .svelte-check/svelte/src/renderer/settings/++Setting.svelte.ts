///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import Tag from '../components/Tag.svelte';

 type $$ComponentProps =  { title: string; beta?: boolean; children: Snippet };function $$render() {


  let { title, beta = false, children }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();
;
async () => {


 { svelteHTML.createElement("section", { "aria-label":title,});
   { svelteHTML.createElement("h2", {});
    title;
    if(beta){ { const $$_gaT2C = __sveltets_2_ensureComponent(Tag); new $$_gaT2C({ target: __sveltets_2_any(), props: {children:() => { return __sveltets_2_any(0); },}});  Tag}}
   }
  ;__sveltets_2_ensureSnippet(children());
 }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Setting__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Setting__SvelteComponent_ = ReturnType<typeof Setting__SvelteComponent_>;
/*Ωignore_endΩ*/export default Setting__SvelteComponent_;