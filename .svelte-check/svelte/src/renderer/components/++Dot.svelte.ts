///<reference types="svelte" />
;
  import type { Tone } from './tones.ts';

 type $$ComponentProps =  { tone?: Tone; title?: string; class?: string };function $$render() {


  let { tone = 'accent', title, class: extra }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();
;
async () => {


 { svelteHTML.createElement("span", {  "class":['dot', tone, extra],title,}); }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Dot__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Dot__SvelteComponent_ = ReturnType<typeof Dot__SvelteComponent_>;
/*Ωignore_endΩ*/export default Dot__SvelteComponent_;