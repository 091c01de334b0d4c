///<reference types="svelte" />
;
  import { focusTerminal, mountTerminal, onTerminalFind } from './sessions.ts';
  import TerminalFind from './TerminalFind.svelte';

 type $$ComponentProps =  { id: string };function $$render() {


  let { id }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  let container: HTMLElement;
  let find: TerminalFind | undefined = $state();

  $effect(() => mountTerminal(id, container));
  $effect(() => onTerminalFind(id, () => find?.show()));
;
async () => {


 { svelteHTML.createElement("div", { "class":`view`,});
   { const $$_div1 = svelteHTML.createElement("div", {          "class":`terminal`,...__sveltets_2_empty({"data-session":id}),"role":`presentation`,"onpointerdown":() => focusTerminal(id),});container = $$_div1; }
  id; {
     { const $$_dniFlanimreT1C = __sveltets_2_ensureComponent(TerminalFind); const $$_dniFlanimreT1 = new $$_dniFlanimreT1C({ target: __sveltets_2_any(), props: {   id,}});find = $$_dniFlanimreT1;}
  }
 }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const TerminalView__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type TerminalView__SvelteComponent_ = ReturnType<typeof TerminalView__SvelteComponent_>;
/*Ωignore_endΩ*/export default TerminalView__SvelteComponent_;