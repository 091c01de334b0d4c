///<reference types="svelte" />
;
  import type { HTMLButtonAttributes } from 'svelte/elements';
  import Icon from './Icon.svelte';
  import type { IconName } from './icons.ts';


  interface Props extends HTMLButtonAttributes {
    label: string;
    labelClass?: string;
    /** Quieter words after the label. */
    hint?: string;
    shortcut?: string;
    icon?: IconName;
    /** For a menu of choices: all its rows keep room for the check. */
    checked?: boolean;
    danger?: boolean;
  };function $$render() {



  let {
    label,
    labelClass,
    hint,
    shortcut,
    icon,
    checked,
    danger = false,
    class: extra,
    children,
    ...rest
  }: Props = $props();
;
async () => {


  { svelteHTML.createElement("button", {         "type":`button`,"role":checked === undefined ? 'menuitem' : 'menuitemradio',"aria-checked":checked,"class":['item', extra, { danger }],...rest,});
  if(checked !== undefined){
     { svelteHTML.createElement("span", { "class":`check`,});
      if(checked){ { const $$_nocI2C = __sveltets_2_ensureComponent(Icon); new $$_nocI2C({ target: __sveltets_2_any(), props: {    "name":`check`,"size":14,}});}}
     }
  }
  if(icon){ { const $$_nocI1C = __sveltets_2_ensureComponent(Icon); new $$_nocI1C({ target: __sveltets_2_any(), props: {    "name":icon,"size":16,}});}}
   { svelteHTML.createElement("span", { "class":['label', 'cut', labelClass],});label; }
  if(hint){ { svelteHTML.createElement("span", { "class":`hint cut`,});hint; }}
  if(shortcut){ { svelteHTML.createElement("span", { "class":`shortcut`,});shortcut; }}
  ;__sveltets_2_ensureSnippet(children?.());
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const MenuItem__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type MenuItem__SvelteComponent_ = ReturnType<typeof MenuItem__SvelteComponent_>;
/*Ωignore_endΩ*/export default MenuItem__SvelteComponent_;