///<reference types="svelte" />
;
 type $$ComponentProps =  { text: string; none: boolean };function $$render() {

  let { text, none }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();
;
async () => {


 { svelteHTML.createElement("span", { "class":['count', { none }],});text; }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Count__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Count__SvelteComponent_ = ReturnType<typeof Count__SvelteComponent_>;
/*Ωignore_endΩ*/export default Count__SvelteComponent_;