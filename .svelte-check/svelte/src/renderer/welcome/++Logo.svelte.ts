///<reference types="svelte" />
;
 type $$ComponentProps =  { width?: number };function $$render() {

  let { width = 72 }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();
;
async () => {

 { svelteHTML.createElement("svg", {      width,"viewBox":`0 0 72 52`,"role":`img`,"aria-label":`Tarvik`,});
   { svelteHTML.createElement("rect", {        "class":`bar`,"width":`72`,"height":`14`,"rx":`5`,});}
   { svelteHTML.createElement("rect", {          "class":`side`,"y":`19`,"width":`20`,"height":`20`,"rx":`5`,});}
   { svelteHTML.createElement("rect", {            "class":`middle`,"x":`25`,"y":`19`,"width":`22`,"height":`33`,"rx":`5`,});}
   { svelteHTML.createElement("rect", {            "class":`side`,"x":`52`,"y":`19`,"width":`20`,"height":`20`,"rx":`5`,});}
 }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Logo__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Logo__SvelteComponent_ = ReturnType<typeof Logo__SvelteComponent_>;
/*Ωignore_endΩ*/export default Logo__SvelteComponent_;