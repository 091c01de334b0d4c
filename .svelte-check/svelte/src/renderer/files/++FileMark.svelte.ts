///<reference types="svelte" />
;
  import { app } from '../state/app.ts';
  import FileIcon from './FileIcon.svelte';
  import { languageIcon } from './language-icon.ts';

 type $$ComponentProps =  { name: string };function $$render() {


  let { name }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  const picture = $derived(languageIcon(name, app.theme));
;
async () => {


if(picture){
   { svelteHTML.createElement("img", {          "class":`language`,"src":picture,"alt":"","width":`16`,"height":`16`,"draggable":`false`,});}
}else{
   { const $$_nocIeliF0C = __sveltets_2_ensureComponent(FileIcon); new $$_nocIeliF0C({ target: __sveltets_2_any(), props: { name,}});}
}


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const FileMark__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type FileMark__SvelteComponent_ = ReturnType<typeof FileMark__SvelteComponent_>;
/*Ωignore_endΩ*/export default FileMark__SvelteComponent_;