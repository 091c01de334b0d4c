///<reference types="svelte" />
;
  import type { HTMLButtonAttributes } from 'svelte/elements';


  interface Props extends Omit<HTMLButtonAttributes, 'onchange'> {
    checked: boolean;
    label: string;
    small?: boolean;
    onchange: (checked: boolean) => void;
  };function $$render() {



  let { checked, label, small = false, onchange, class: extra, ...rest }: Props = $props();
;
async () => {

  { svelteHTML.createElement("button", {             "type":`button`,"role":`switch`,"class":['switch', extra, { small }],"aria-checked":checked,"aria-label":label,"onclick":() => onchange(!checked),...rest,}); }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Switch__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Switch__SvelteComponent_ = ReturnType<typeof Switch__SvelteComponent_>;
/*Ωignore_endΩ*/export default Switch__SvelteComponent_;