///<reference types="svelte" />
;
  import type { HTMLButtonAttributes } from 'svelte/elements';


  interface Props extends HTMLButtonAttributes {
    text: string;
    label: string;
    pressed: boolean;
  };function $$render() {



  let { text, label, pressed, class: extra, ...rest }: Props = $props();
;
async () => {


 { svelteHTML.createElement("button", {          "type":`button`,"class":['toggle', extra],"title":label,"aria-label":label,"aria-pressed":pressed,...rest,});
  text;
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const TextToggle__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type TextToggle__SvelteComponent_ = ReturnType<typeof TextToggle__SvelteComponent_>;
/*Ωignore_endΩ*/export default TextToggle__SvelteComponent_;