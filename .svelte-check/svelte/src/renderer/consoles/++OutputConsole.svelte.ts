///<reference types="svelte" />
;
  import { mountConsole } from './consoles.ts';

 type $$ComponentProps =  { id: string };function $$render() {


  let { id }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  let container: HTMLElement;

  $effect(() => mountConsole(id, container));
;
async () => {


 { const $$_div0 = svelteHTML.createElement("div", {   "class":`console`,});container = $$_div0; }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const OutputConsole__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type OutputConsole__SvelteComponent_ = ReturnType<typeof OutputConsole__SvelteComponent_>;
/*Ωignore_endΩ*/export default OutputConsole__SvelteComponent_;