///<reference types="svelte" />
;
  import type { HTMLButtonAttributes } from 'svelte/elements';
  import Icon from './Icon.svelte';
  import type { IconName } from './icons.ts';
  import Spinner from './Spinner.svelte';


  interface Props extends HTMLButtonAttributes {
    /** The one button of a view that acts; all others stay quiet. */
    primary?: boolean;
    /** It destroys something: filled as the acting button, in the danger colour. */
    danger?: boolean;
    /** No ground of its own, for a button in a row of tools. */
    bare?: boolean;
    /** Its work is under way: a spinner before the word, and no second click. */
    busy?: boolean;
    icon?: IconName;
    size?: 'small' | 'control' | 'dialog';
    element?: HTMLButtonElement;
  };function $$render() {



  let {
    primary = false,
    danger = false,
    bare = false,
    busy = false,
    icon,
    size = 'control',
    element = $bindable(),
    class: extra,
    onclick,
    children,
    ...rest
  }: Props = $props()/*Ωignore_startΩ*/;element;/*Ωignore_endΩ*/;

  const kind = $derived(danger ? 'primary danger' : primary ? 'primary' : bare ? 'bare' : 'tertiary');
;
async () => {

  { const $$_button0 = svelteHTML.createElement("button", {          "type":`button`,"class":['btn', kind, size, extra],"aria-busy":busy || undefined,"onclick":busy ? undefined : onclick,...rest,});element = $$_button0;
  if(busy){
     { const $$_rennipS1C = __sveltets_2_ensureComponent(Spinner); new $$_rennipS1C({ target: __sveltets_2_any(), props: {}});}
  } else if (icon){
     { const $$_nocI1C = __sveltets_2_ensureComponent(Icon); new $$_nocI1C({ target: __sveltets_2_any(), props: {    "name":icon,"size":16,}});}
  }
  ;__sveltets_2_ensureSnippet(children?.());
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings('element'), slots: {}, events: {} }}
const Button__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Button__SvelteComponent_ = ReturnType<typeof Button__SvelteComponent_>;
/*Ωignore_endΩ*/export default Button__SvelteComponent_;