///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import IconButton from './IconButton.svelte';
  import Modal from './Modal.svelte';


  interface Props {
    title: string;
    /** As large as a page of work, or just around what it holds. */
    size?: 'large' | 'fit';
    /** Which sheet this is, for styling: it becomes a class. */
    label?: string;
    scrimCloses?: boolean;
    /** Controls in the head, before the close button. */
    actions?: Snippet;
    children: Snippet;
    onClose: () => void;
  };function $$render() {



  let { title, size = 'large', label, scrimCloses = true, actions, children, onClose }: Props = $props();
;
async () => {


 { const $$_ladoM0C = __sveltets_2_ensureComponent(Modal); new $$_ladoM0C({ target: __sveltets_2_any(), props: { children:() => { return __sveltets_2_any(0); },onClose,scrimCloses,}});
   { svelteHTML.createElement("div", {           "class":['sheet', 'glass-sheet', 'glass', size, label],"role":`dialog`,"aria-modal":`true`,"aria-label":title,"tabindex":-1,});
     { svelteHTML.createElement("header", {});
       { svelteHTML.createElement("h2", {  "class":`cut`,title,});title; }
      ;__sveltets_2_ensureSnippet(actions?.());
       { const $$_nottuBnocI3C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI3C({ target: __sveltets_2_any(), props: {        "icon":`close`,"iconSize":15,"label":`Close`,"onclick":onClose,}});}
     }
     { svelteHTML.createElement("div", { "class":`card`,});;__sveltets_2_ensureSnippet(children()); }
   }
 Modal}


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Sheet__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Sheet__SvelteComponent_ = ReturnType<typeof Sheet__SvelteComponent_>;
/*Ωignore_endΩ*/export default Sheet__SvelteComponent_;