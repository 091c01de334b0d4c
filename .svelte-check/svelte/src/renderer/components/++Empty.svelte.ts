///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import type { HTMLAttributes } from 'svelte/elements';
  import Icon from './Icon.svelte';
  import type { IconName } from './icons.ts';


  interface Props extends HTMLAttributes<HTMLDivElement> {
    title: string;
    hint?: string;
    icon?: IconName;
    children?: Snippet;
  };function $$render() {



  let { title, hint, icon, children, class: extra, ...rest }: Props = $props();
;
async () => {


 { svelteHTML.createElement("div", {  "class":['empty', extra],...rest,});
  if(icon){ { const $$_nocI1C = __sveltets_2_ensureComponent(Icon); new $$_nocI1C({ target: __sveltets_2_any(), props: {    "name":icon,"size":20,}});}}
   { svelteHTML.createElement("p", { "class":`title`,});title; }
  if(hint){ { svelteHTML.createElement("p", { "class":`hint`,});hint; }}
  ;__sveltets_2_ensureSnippet(children?.());
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Empty__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Empty__SvelteComponent_ = ReturnType<typeof Empty__SvelteComponent_>;
/*Ωignore_endΩ*/export default Empty__SvelteComponent_;