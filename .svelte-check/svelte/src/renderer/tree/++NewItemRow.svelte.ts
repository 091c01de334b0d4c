///<reference types="svelte" />
;
  import InlineInput from '../components/InlineInput.svelte';
  import FileIcon from '../files/FileIcon.svelte';
  import { app } from '../state/app.ts';

 type $$ComponentProps =  { depth: number; isDirectory: boolean };function $$render() {


  let { depth, isDirectory }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();
;
async () => {


 { svelteHTML.createElement("div", {  "class":`row list-row`,});__sveltets_2_ensureType(String, Number, depth);
   { const $$_nocIeliF1C = __sveltets_2_ensureComponent(FileIcon); new $$_nocIeliF1C({ target: __sveltets_2_any(), props: {   "name":`new.txt`,isDirectory,}});}
   { const $$_tupnIenilnI1C = __sveltets_2_ensureComponent(InlineInput); new $$_tupnIenilnI1C({ target: __sveltets_2_any(), props: {        "value":"","placeholder":isDirectory ? 'Folder name' : 'File name',"onCommit":(text) => app.confirmCreate(text),"onCancel":() => (app.creatingIn = null),}});}
 }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const NewItemRow__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type NewItemRow__SvelteComponent_ = ReturnType<typeof NewItemRow__SvelteComponent_>;
/*Ωignore_endΩ*/export default NewItemRow__SvelteComponent_;