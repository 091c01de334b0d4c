///<reference types="svelte" />
;
  import type { FromDialogs, Listing, Question, ToDialogs } from '../../shared/dialogs.ts';
  import type { Line } from '../../shared/wire.ts';
  import FileDialog from './FileDialog.svelte';
  import MessageDialog from './MessageDialog.svelte';

 type $$ComponentProps =  { line: Line };function $$render() {


  let { line }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  let question = $state.raw<Question | null>(null);
  let listing = $state.raw<Listing | null>(null);

  $effect(() => {
    line.receive = receive;
  });

  function receive(message: unknown) {
    const said = message as ToDialogs;
    if ('listing' in said) {
      listing = said.listing;
      return;
    }
    document.documentElement.dataset.theme = said.question.dark ? 'dark' : 'light';
    listing = null;
    question = said.question;
  }

  const say = (message: FromDialogs) => line.post(message);

  function answer(value: number | string[] | null) {
    question = null;
    say({ answer: value });
  }
;
async () => {


if(question?.box === 'message'){
   { const $$_golaiDegasseM0C = __sveltets_2_ensureComponent(MessageDialog); new $$_golaiDegasseM0C({ target: __sveltets_2_any(), props: {   "ask":question.ask,answer,}});}
} else if (question?.box === 'file'){
   { const $$_golaiDeliF0C = __sveltets_2_ensureComponent(FileDialog); new $$_golaiDeliF0C({ target: __sveltets_2_any(), props: {      "ask":question.ask,listing,"list":(folder) => say({ list: folder }),answer,}});}
}


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Dialogs__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Dialogs__SvelteComponent_ = ReturnType<typeof Dialogs__SvelteComponent_>;
/*Ωignore_endΩ*/export default Dialogs__SvelteComponent_;