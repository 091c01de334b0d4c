///<reference types="svelte" />
;
  import { matchParts, type Match } from './results.ts';

 type $$ComponentProps =  { match: Match; current: boolean };function $$render() {


  let { match, current }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  const [before, hit, after] = $derived(matchParts(match));
;
async () => {


 { svelteHTML.createElement("span", { "class":`text`,});
   { svelteHTML.createElement("span", { "class":`before`,}); { svelteHTML.createElement("bdi", {});before.trimStart();  } } { svelteHTML.createElement("mark", { "class":{ current },});hit; } { svelteHTML.createElement("span", {   "class":`after`,});
    after;
   }
 }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const FoundText__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type FoundText__SvelteComponent_ = ReturnType<typeof FoundText__SvelteComponent_>;
/*Ωignore_endΩ*/export default FoundText__SvelteComponent_;