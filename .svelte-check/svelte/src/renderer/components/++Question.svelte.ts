///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import Icon from './Icon.svelte';
  import type { IconName } from './icons.ts';
  import Modal from './Modal.svelte';


  interface Props {
    title: string;
    detail: string;
    icon?: IconName | (string & {}) | null;
    tint?: string | null;
    answers: Snippet;
    onClose: () => void;
  };function $$render() {



  let { title, detail, icon = null, tint = null, answers, onClose }: Props = $props();

  const id = $props.id();
;
async () => {


 { const $$_ladoM0C = __sveltets_2_ensureComponent(Modal); new $$_ladoM0C({ target: __sveltets_2_any(), props: {children:() => { return __sveltets_2_any(0); },onClose,}});
   { svelteHTML.createElement("div", {             "class":`dialog glass`,"role":`alertdialog`,"aria-modal":`true`,"aria-labelledby":`${id}-title`,"aria-describedby":`${id}-detail`,"tabindex":-1,});
    if(icon){
       { svelteHTML.createElement("span", {  "class":`tile`,});__sveltets_2_ensureType(String, Number, tint); { const $$_nocI3C = __sveltets_2_ensureComponent(Icon); new $$_nocI3C({ target: __sveltets_2_any(), props: {    "name":icon,"size":22,}});} }
    }
     { svelteHTML.createElement("div", { "class":`words`,});
       { svelteHTML.createElement("h2", { "id":`${id}-title`,});title; }
       { svelteHTML.createElement("p", { "id":`${id}-detail`,});detail; }
     }
     { svelteHTML.createElement("div", { "class":`answers`,});;__sveltets_2_ensureSnippet(answers()); }
   }
 Modal}


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Question__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Question__SvelteComponent_ = ReturnType<typeof Question__SvelteComponent_>;
/*Ωignore_endΩ*/export default Question__SvelteComponent_;