///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import type { HTMLAttributes } from 'svelte/elements';
  import Icon from './Icon.svelte';
  import IconButton from './IconButton.svelte';
  import type { IconName } from './icons.ts';
  import Spinner from './Spinner.svelte';
  import type { Tone } from './tones.ts';


  interface Props extends HTMLAttributes<HTMLDivElement> {
    text: string;
    /** Without an icon the work is still going on. */
    icon?: IconName;
    tone?: Tone;
    /** Links at the line's end. */
    actions?: Snippet;
    children?: Snippet;
    onClose?: () => void;
  };function $$render() {



  let { text, icon, tone = 'ok', actions, children, onClose, class: extra, ...rest }: Props = $props();
;
async () => {


 { svelteHTML.createElement("div", {    "class":['report', 'glass', extra],"role":`status`,...rest,});
   { svelteHTML.createElement("div", { "class":`row`,});
     { svelteHTML.createElement("span", { "class":['mark', icon && tone],});
      if(icon){ { const $$_nocI3C = __sveltets_2_ensureComponent(Icon); new $$_nocI3C({ target: __sveltets_2_any(), props: {    "name":icon,"size":16,}});}}else{ { const $$_rennipS3C = __sveltets_2_ensureComponent(Spinner); new $$_rennipS3C({ target: __sveltets_2_any(), props: {  "size":14,}});}}
     }
     { svelteHTML.createElement("span", { "class":`what`,});text; }
    ;__sveltets_2_ensureSnippet(actions?.());
    if(onClose){ { const $$_nottuBnocI2C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI2C({ target: __sveltets_2_any(), props: {          "class":`dismiss`,"icon":`close`,"iconSize":14,"label":`Dismiss`,"onclick":onClose,}});}}
   }
  ;__sveltets_2_ensureSnippet(children?.());
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Report__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Report__SvelteComponent_ = ReturnType<typeof Report__SvelteComponent_>;
/*Ωignore_endΩ*/export default Report__SvelteComponent_;