///<reference types="svelte" />
;
  import Field from '../components/Field.svelte';
  import MatchToggles, { type SearchOptions } from '../components/MatchToggles.svelte';
  import { app } from '../state/app.ts';
  import type { FindTyping } from './find-typing.ts';


  interface Props {
    typing: FindTyping;
    size?: 'control' | 'dialog';
    onkeydown: (event: KeyboardEvent) => void;
  };function $$render() {



  let { typing, size, onkeydown }: Props = $props();

  let field = $state<HTMLInputElement | HTMLTextAreaElement>();
  const oninput = () => typing.typed();

   function focus() {
    field?.focus();
    field?.select();
  }

  function toggle(option: keyof SearchOptions) {
    if (option === 'caseSensitive') app.findCaseSensitive = !app.findCaseSensitive;
    else if (option === 'wholeWord') app.findWholeWord = !app.findWholeWord;
    else app.findRegex = !app.findRegex;
    void typing.search();
    field?.focus();
  }
;
async () => {


 { svelteHTML.createElement("div", { "class":`query`,});
   { const $$_dleiF1C = __sveltets_2_ensureComponent(Field); const $$_dleiF1 = new $$_dleiF1C({ target: __sveltets_2_any(), props: {                "icon":`search`,size,"placeholder":`Find in files`,"aria-label":`Find in files`,"invalid":Boolean(app.find.result?.error),value:app.findQuery,element:field,oninput,onkeydown,after:() => { async ()/*Ωignore_positionΩ*/ => {
       { svelteHTML.createElement("input", {                 "class":`mask`,"placeholder":`File mask`,"aria-label":`File mask`,"title":`Comma-separated globs; a leading ! excludes. *.ts, *.kt, !*.min.js`,"spellcheck":`false`,"autocomplete":`off`,"bind:value":app.findMask,oninput,onkeydown,});/*Ωignore_startΩ*/() => app.findMask = __sveltets_2_any(null);/*Ωignore_endΩ*/}
       { const $$_selggoThctaM0C = __sveltets_2_ensureComponent(MatchToggles); new $$_selggoThctaM0C({ target: __sveltets_2_any(), props: {    "options":app.findInputs,"onToggle":toggle,}});}
    };return __sveltets_2_any(0)},}});/*Ωignore_startΩ*/() => app.findQuery = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF1.$$bindings = 'value';/*Ωignore_startΩ*/() => field = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF1.$$bindings = 'element';/*Ωignore_startΩ*/const {after} = $$_dleiF1.$$prop_def;/*Ωignore_endΩ*/
    
   Field}
 }


};
return { props: {} as any as Props, exports: {} as any as { focus: typeof focus }, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const FindQuery__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type FindQuery__SvelteComponent_ = ReturnType<typeof FindQuery__SvelteComponent_>;
/*Ωignore_endΩ*/export default FindQuery__SvelteComponent_;