///<reference types="svelte" />
;
  import { untrack } from 'svelte';
  import ConfirmDialog from '../components/ConfirmDialog.svelte';
  import { app } from '../state/app.ts';
  import type { CloseQuestion } from '../state/panes.svelte.ts';

 type $$ComponentProps =  { asked: CloseQuestion };function $$render() {


  let props:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  const asked = untrack(() => props.asked);
  const [agent, ...others] = new Set(asked.agents);
  const icon = agent && others.length === 0 ? agent : null;

  // The dialog closes after a yes too, when the work confirmed may have asked the next question.
  function onClose() {
    if (app.closeQuestion === asked) app.answerCloseQuestion(false);
  }
;
async () => {

 { const $$_golaiDmrifnoC0C = __sveltets_2_ensureComponent(ConfirmDialog); new $$_golaiDmrifnoC0C({ target: __sveltets_2_any(), props: {             "title":asked.question.message,"detail":asked.question.detail,"confirmLabel":asked.question.confirm,icon,"tint":icon === 'claude' ? 'var(--claude)' : null,"onConfirm":() => app.answerCloseQuestion(true),onClose,}});}
};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const CloseQuestion__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type CloseQuestion__SvelteComponent_ = ReturnType<typeof CloseQuestion__SvelteComponent_>;
/*Ωignore_endΩ*/export default CloseQuestion__SvelteComponent_;