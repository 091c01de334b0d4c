///<reference types="svelte" />
;
  import Spinner from './Spinner.svelte';

 type $$ComponentProps =  { text: string };function $$render() {


  let { text }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();
;
async () => {

 { svelteHTML.createElement("p", {   "class":`loading`,"role":`status`,}); { const $$_rennipS1C = __sveltets_2_ensureComponent(Spinner); new $$_rennipS1C({ target: __sveltets_2_any(), props: {}});}text; }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Loading__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Loading__SvelteComponent_ = ReturnType<typeof Loading__SvelteComponent_>;
/*Ωignore_endΩ*/export default Loading__SvelteComponent_;