///<reference types="svelte" />
;
  export type SearchOptions = { caseSensitive: boolean; wholeWord: boolean; regex: boolean };
;;

  import TextToggle from './TextToggle.svelte';

 type $$ComponentProps =  { options: SearchOptions; onToggle: (option: keyof SearchOptions) => void };function $$render() {


  let { options, onToggle }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  const TOGGLES = [
    { text: 'Aa', label: 'Match case', option: 'caseSensitive' },
    { text: 'W', label: 'Words', option: 'wholeWord' },
    { text: '.*', label: 'Regular expression', option: 'regex' },
  ] as const;
;
async () => {




   for(let { text, label, option } of __sveltets_2_ensureArray(TOGGLES)){option;
   { const $$_elggoTtxeT0C = __sveltets_2_ensureComponent(TextToggle); new $$_elggoTtxeT0C({ target: __sveltets_2_any(), props: {      text,label,"pressed":options[option],"onclick":() => onToggle(option),}});}
}
};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const MatchToggles__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type MatchToggles__SvelteComponent_ = ReturnType<typeof MatchToggles__SvelteComponent_>;
/*Ωignore_endΩ*/export default MatchToggles__SvelteComponent_;