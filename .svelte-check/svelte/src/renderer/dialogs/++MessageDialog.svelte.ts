///<reference types="svelte" />
;
  import { tick } from 'svelte';
  import type { MessageBox } from '../../shared/dialogs.ts';
  import Button from '../components/Button.svelte';
  import Question from '../components/Question.svelte';


  interface Props {
    ask: MessageBox;
    answer: (button: number) => void;
  };function $$render() {



  let { ask, answer }: Props = $props();

  /** The way out comes first; what acts stands at the right end. */
  const order = $derived(
    ask.buttons.map((label, index) => ({ label, index })).sort((a, b) => rank(a.index) - rank(b.index)),
  );
  const rank = (index: number) => (index === ask.cancel ? 0 : index === 0 ? 2 : 1);

  // Once the dialog is open: before that nothing in it takes the focus.
  const focused = (standard: boolean) => (node: HTMLElement) => void (standard && tick().then(() => node.focus()));
;
async () => {

  { const $$_noitseuQ0C = __sveltets_2_ensureComponent(Question); const $$_noitseuQ0 = new $$_noitseuQ0C({ target: __sveltets_2_any(), props: {        "title":ask.message,"detail":ask.detail ?? '',"icon":ask.kind === 'warning' ? 'problem' : null,"onClose":() => answer(ask.cancel),answers:() => { async ()/*Ωignore_positionΩ*/ => {
       for(let { label, index } of __sveltets_2_ensureArray(order)){index;
       { const $$_nottuB0C = __sveltets_2_ensureComponent(Button); new $$_nottuB0C({ target: __sveltets_2_any(), props: {          children:() => { return __sveltets_2_any(0); },"size":`dialog`,"primary":index === 0 && index !== ask.cancel,"danger":index === 0 && ask.kind === 'warning' && index !== ask.cancel,[Symbol("@attach")]:focused(index === ask.standard),"onclick":() => answer(index),}});
        label;
       Button}
    }
  };return __sveltets_2_any(0)},}});/*Ωignore_startΩ*/const {answers} = $$_noitseuQ0.$$prop_def;/*Ωignore_endΩ*/
  
 Question}
};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const MessageDialog__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type MessageDialog__SvelteComponent_ = ReturnType<typeof MessageDialog__SvelteComponent_>;
/*Ωignore_endΩ*/export default MessageDialog__SvelteComponent_;