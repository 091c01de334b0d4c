///<reference types="svelte" />
;
 type $$ComponentProps =  { on: boolean };function $$render() {

  let { on }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();
;
async () => {


 { svelteHTML.createElement("span", {   "class":['radio', { on }],"aria-hidden":`true`,}); }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const RadioMark__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type RadioMark__SvelteComponent_ = ReturnType<typeof RadioMark__SvelteComponent_>;
/*Ωignore_endΩ*/export default RadioMark__SvelteComponent_;