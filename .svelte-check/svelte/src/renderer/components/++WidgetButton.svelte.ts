///<reference types="svelte" />
;
  import type { HTMLButtonAttributes } from 'svelte/elements';
  import Icon from './Icon.svelte';


  interface Props extends HTMLButtonAttributes {
    open: boolean;
    /** Gives way early in a narrow window, where others have more to say. */
    modest?: boolean;
    /** Told by a sign at its end where nothing else tells that it opens. */
    chevron?: boolean;
  };function $$render() {



  let { open = $bindable(), chevron = false, modest = false, class: extra, children, ...rest }: Props = $props()/*Ωignore_startΩ*/;open;/*Ωignore_endΩ*/;
;
async () => {


  { svelteHTML.createElement("button", {           "type":`button`,"class":['widget', extra, { open, modest }],"aria-haspopup":`true`,"aria-expanded":open,"onclick":() => (open = !open),...rest,});
  ;__sveltets_2_ensureSnippet(children?.());
  if(chevron){ { const $$_nocI1C = __sveltets_2_ensureComponent(Icon); new $$_nocI1C({ target: __sveltets_2_any(), props: {    "name":`chevron-down`,"size":14,}});}}
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings('open'), slots: {}, events: {} }}
const WidgetButton__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type WidgetButton__SvelteComponent_ = ReturnType<typeof WidgetButton__SvelteComponent_>;
/*Ωignore_endΩ*/export default WidgetButton__SvelteComponent_;