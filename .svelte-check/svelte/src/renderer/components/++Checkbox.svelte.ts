///<reference types="svelte" />
;
  import type { HTMLInputAttributes } from 'svelte/elements';


  interface Props extends Omit<HTMLInputAttributes, 'type' | 'size'> {
    checked?: boolean;
    /** Some of what it stands for is on. */
    mixed?: boolean;
  };function $$render() {
  const box/*Ωignore_positionΩ*/ = ()/*Ωignore_startΩ*/: ReturnType<import('svelte').Snippet>/*Ωignore_endΩ*/ => { async ()/*Ωignore_positionΩ*/ => {
   { svelteHTML.createElement("input", {        "type":`checkbox`,"class":['check', extra],"bind:checked":checked,"indeterminate":mixed,disabled,...rest,});/*Ωignore_startΩ*/() => checked = __sveltets_2_any(null);/*Ωignore_endΩ*/}
};return __sveltets_2_any(0)};


  let { checked = $bindable(false), mixed = false, class: extra, disabled, children, ...rest }: Props = $props()/*Ωignore_startΩ*/;checked;/*Ωignore_endΩ*/;
;
async () => {




if(children){
   { svelteHTML.createElement("label", { "class":{ disabled },});;__sveltets_2_ensureSnippet(box()); { svelteHTML.createElement("span", {});;__sveltets_2_ensureSnippet(children()); } }
}else{
  ;__sveltets_2_ensureSnippet(box());
}


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings('checked'), slots: {}, events: {} }}
const Checkbox__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Checkbox__SvelteComponent_ = ReturnType<typeof Checkbox__SvelteComponent_>;
/*Ωignore_endΩ*/export default Checkbox__SvelteComponent_;