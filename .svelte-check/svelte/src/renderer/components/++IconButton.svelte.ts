///<reference types="svelte" />
;
  import type { HTMLButtonAttributes } from 'svelte/elements';
  import Dot from './Dot.svelte';
  import Icon from './Icon.svelte';
  import type { IconName } from './icons.ts';
  import Spinner from './Spinner.svelte';
  import type { Tone } from './tones.ts';


  interface Props extends HTMLButtonAttributes {
    icon: IconName;
    /** What it does: its tooltip and its name. */
    label: string;
    /** 24 in heads and rows, 28 in the toolbar, 32 on the stripes. */
    size?: 'small' | 'toolbar' | 'stripe';
    iconSize?: number;
    /** The keys that do the same, for its tooltip. */
    shortcut?: string;
    /** For a button that stays down; leave it out for one that only acts. */
    pressed?: boolean;
    /** Run is `ok`, Stop `danger`. */
    tone?: Tone;
    /** Its work is under way: a spinner in the icon's place. */
    busy?: boolean;
    /** A small dot at its corner: something there wants to be seen. */
    dot?: Tone | null;
    element?: HTMLButtonElement;
  };function $$render() {



  let {
    icon,
    label,
    size = 'small',
    iconSize = size === 'stripe' ? 18 : 16,
    shortcut,
    pressed,
    tone,
    busy = false,
    dot = null,
    element = $bindable(),
    class: extra,
    children,
    ...rest
  }: Props = $props()/*Ωignore_startΩ*/;element;/*Ωignore_endΩ*/;
;
async () => {

  { const $$_button0 = svelteHTML.createElement("button", {              "type":`button`,"class":['icon-button', size, tone, extra],"title":label,"aria-label":label,...__sveltets_2_empty({"data-shortcut":shortcut}),"aria-pressed":pressed,...rest,});element = $$_button0;
  if(busy){ { const $$_rennipS1C = __sveltets_2_ensureComponent(Spinner); new $$_rennipS1C({ target: __sveltets_2_any(), props: {}});}}else{ { const $$_nocI1C = __sveltets_2_ensureComponent(Icon); new $$_nocI1C({ target: __sveltets_2_any(), props: {    "name":icon,"size":iconSize,}});}}
  if(dot){ { const $$_toD1C = __sveltets_2_ensureComponent(Dot); new $$_toD1C({ target: __sveltets_2_any(), props: {    "tone":dot,"class":`badge`,}});}}
  ;__sveltets_2_ensureSnippet(children?.());
   { svelteHTML.createElement("span", {  "class":`cover`,"title":"",}); }
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings('element'), slots: {}, events: {} }}
const IconButton__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type IconButton__SvelteComponent_ = ReturnType<typeof IconButton__SvelteComponent_>;
/*Ωignore_endΩ*/export default IconButton__SvelteComponent_;