///<reference types="svelte" />
;
  import type { HTMLButtonAttributes } from 'svelte/elements';

 type $$ComponentProps =  HTMLButtonAttributes & { danger?: boolean };function $$render() {


  let { danger = false, class: extra, children, ...rest }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();
;
async () => {


 { svelteHTML.createElement("button", {    "type":`button`,"class":['link', extra, { danger }],...rest,});;__sveltets_2_ensureSnippet(children?.()); }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Link__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Link__SvelteComponent_ = ReturnType<typeof Link__SvelteComponent_>;
/*Ωignore_endΩ*/export default Link__SvelteComponent_;