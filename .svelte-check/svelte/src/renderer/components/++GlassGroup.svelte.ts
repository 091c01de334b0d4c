///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import Icon from './Icon.svelte';
  import type { IconName } from './icons.ts';


  interface Props {
    icon: IconName;
    label: string;
    open: boolean;
    onopen: () => void;
    children: Snippet;
  };function $$render() {



  let { icon, label, open, onopen, children }: Props = $props();
;
async () => {


 { svelteHTML.createElement("div", { "class":`glass-group glass`,});
   { svelteHTML.createElement("div", {   "class":['half', 'face', { folded: open }],"inert":open,});
     { svelteHTML.createElement("div", { "class":`keys`,});
       { svelteHTML.createElement("button", {         "type":`button`,"title":label,"aria-label":label,"aria-expanded":`false`,"onclick":onopen,});
         { const $$_nocI4C = __sveltets_2_ensureComponent(Icon); new $$_nocI4C({ target: __sveltets_2_any(), props: {    "name":icon,"size":16,}});}
       }
     }
   }
   { svelteHTML.createElement("div", {   "class":['half', 'tray', { folded: !open }],"inert":!open,});
     { svelteHTML.createElement("div", { "class":`keys`,});;__sveltets_2_ensureSnippet(children()); }
   }
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const GlassGroup__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type GlassGroup__SvelteComponent_ = ReturnType<typeof GlassGroup__SvelteComponent_>;
/*Ωignore_endΩ*/export default GlassGroup__SvelteComponent_;