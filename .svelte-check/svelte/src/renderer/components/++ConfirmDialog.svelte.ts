///<reference types="svelte" />
;
  import Button from './Button.svelte';
  import type { IconName } from './icons.ts';
  import Question from './Question.svelte';


  interface Props {
    title: string;
    detail: string;
    confirmLabel: string;
    icon?: IconName | (string & {}) | null;
    tint?: string | null;
    onConfirm: () => void;
    onClose: () => void;
  };function $$render() {



  let { title, detail, confirmLabel, icon, tint, onConfirm, onClose }: Props = $props();

  let cancel = $state<HTMLButtonElement>();
  $effect(() => cancel?.focus());
;
async () => {


 { const $$_noitseuQ0C = __sveltets_2_ensureComponent(Question); const $$_noitseuQ0 = new $$_noitseuQ0C({ target: __sveltets_2_any(), props: {    title,detail,icon,tint,onClose,answers:() => { async ()/*Ωignore_positionΩ*/ => {
     { const $$_nottuB0C = __sveltets_2_ensureComponent(Button); const $$_nottuB0 = new $$_nottuB0C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"size":`dialog`,element:cancel,"onclick":onClose,}});/*Ωignore_startΩ*/() => cancel = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_nottuB0.$$bindings = 'element';  Button}
     { const $$_nottuB0C = __sveltets_2_ensureComponent(Button); new $$_nottuB0C({ target: __sveltets_2_any(), props: {      children:() => { return __sveltets_2_any(0); },"danger":true,"size":`dialog`,"onclick":() => {
        onConfirm();
        onClose();
      },}});
      confirmLabel;
     Button}
  };return __sveltets_2_any(0)},}});/*Ωignore_startΩ*/const {answers} = $$_noitseuQ0.$$prop_def;/*Ωignore_endΩ*/
  
 Question}
};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const ConfirmDialog__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type ConfirmDialog__SvelteComponent_ = ReturnType<typeof ConfirmDialog__SvelteComponent_>;
/*Ωignore_endΩ*/export default ConfirmDialog__SvelteComponent_;