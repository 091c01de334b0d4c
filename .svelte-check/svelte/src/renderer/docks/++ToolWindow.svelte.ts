///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import IconButton from '../components/IconButton.svelte';
  import Tag from '../components/Tag.svelte';


  interface Props {
    title: string;
    /** Marks a view that is still young. */
    beta?: boolean;
    actions?: Snippet;
    onClose?: () => void;
    children: Snippet;
  };function $$render() {



  let { title, beta = false, actions, onClose, children }: Props = $props();

  let content: HTMLElement;

  /** For the first thing in it, unless something in there has it already. */
   function takeKeyboard() {
    if (content.contains(document.activeElement)) return;
    content.querySelector<HTMLElement>('[tabindex="0"], input, button')?.focus({ preventScroll: true });
  }
;
async () => {


 { svelteHTML.createElement("section", {   "class":`tool-window`,"aria-label":title,});
   { svelteHTML.createElement("header", {});
     { svelteHTML.createElement("h2", { "class":`tw-title box-title cut`,});title; }
    if(beta){ { const $$_gaT2C = __sveltets_2_ensureComponent(Tag); new $$_gaT2C({ target: __sveltets_2_any(), props: {children:() => { return __sveltets_2_any(0); },}});  Tag}}
     { svelteHTML.createElement("div", { "class":`tw-actions`,});
      ;__sveltets_2_ensureSnippet(actions?.());
      if(onClose){
         { const $$_nottuBnocI3C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI3C({ target: __sveltets_2_any(), props: {             "icon":`close`,"iconSize":14,"label":`Close`,"aria-label":`Close ${title}`,"class":`tw-close`,"onclick":onClose,}});}
      }
     }
   }
   { const $$_div1 = svelteHTML.createElement("div", {  "class":`content`,});content = $$_div1;;__sveltets_2_ensureSnippet(children()); }
 }


};
return { props: {} as any as Props, exports: {} as any as { takeKeyboard: typeof takeKeyboard }, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const ToolWindow__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type ToolWindow__SvelteComponent_ = ReturnType<typeof ToolWindow__SvelteComponent_>;
/*Ωignore_endΩ*/export default ToolWindow__SvelteComponent_;