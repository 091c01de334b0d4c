///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import type { HTMLInputAttributes, HTMLTextareaAttributes } from 'svelte/elements';
  import Icon from './Icon.svelte';
  import type { IconName } from './icons.ts';


  type Attributes = Omit<HTMLInputAttributes & HTMLTextareaAttributes, 'size' | 'value' | 'class'>;;
  interface Props extends Attributes {
    value?: string;
    /** Several lines. */
    multiline?: boolean;
    icon?: IconName;
    invalid?: boolean;
    /** In the code face, for paths, names and patterns. */
    code?: boolean;
    size?: 'small' | 'control' | 'dialog';
    class?: string;
    /** Small buttons at the field's end. */
    after?: Snippet;
    element?: HTMLInputElement | HTMLTextAreaElement;
  };function $$render() {




  let {
    value = $bindable(''),
    multiline = false,
    icon,
    invalid = false,
    code = false,
    size = 'control',
    class: extra,
    after,
    element = $bindable(),
    disabled,
    ...rest
  }: Props = $props()/*Ωignore_startΩ*/;value;element;/*Ωignore_endΩ*/;
;
async () => {



  { svelteHTML.createElement("div", {    "class":['field-box', size, { invalid, code, multiline, disabled }],"onclick":(event) => event.target === event.currentTarget && element?.focus(),});
  if(icon){ { const $$_nocI1C = __sveltets_2_ensureComponent(Icon); new $$_nocI1C({ target: __sveltets_2_any(), props: {    "name":icon,"size":16,}});}}
  if(multiline){
     { const $$_textarea1 = svelteHTML.createElement("textarea", {          "bind:value":value,"class":['field', extra],"spellcheck":`false`,"aria-invalid":invalid || undefined,disabled,...rest,});element = $$_textarea1;/*Ωignore_startΩ*/() => value = __sveltets_2_any(null);/*Ωignore_endΩ*/ }
  }else{
     { const $$_input1 = svelteHTML.createElement("input", {             "bind:value":value,"class":['field', extra],"spellcheck":`false`,"autocomplete":`off`,"aria-invalid":invalid || undefined,disabled,...rest,});element = $$_input1;/*Ωignore_startΩ*/() => value = __sveltets_2_any(null);/*Ωignore_endΩ*/}
  }
  ;__sveltets_2_ensureSnippet(after?.());
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings('value', 'element'), slots: {}, events: {} }}
const Field__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Field__SvelteComponent_ = ReturnType<typeof Field__SvelteComponent_>;
/*Ωignore_endΩ*/export default Field__SvelteComponent_;