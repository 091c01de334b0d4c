///<reference types="svelte" />
;
  import Icon from '../components/Icon.svelte';
  import { fileBadge } from './file-badge.ts';


  interface Props {
    name: string;
    isDirectory?: boolean;
    open?: boolean;
  };function $$render() {



  let { name, isDirectory = false, open = false }: Props = $props();

  const drawn = $derived(fileBadge(name));
;
async () => {


if(isDirectory){
   { const $$_nocI0C = __sveltets_2_ensureComponent(Icon); new $$_nocI0C({ target: __sveltets_2_any(), props: {    "name":open ? 'folder-open' : 'folder',"size":16,}});}
} else if (drawn.image){
   { const $$_nocI0C = __sveltets_2_ensureComponent(Icon); new $$_nocI0C({ target: __sveltets_2_any(), props: {    "name":`image`,"size":16,}});}
} else if (drawn.text){
   { svelteHTML.createElement("span", {   "class":`badge`,"aria-hidden":`true`,});drawn.text; }
}else{
   { const $$_nocI0C = __sveltets_2_ensureComponent(Icon); new $$_nocI0C({ target: __sveltets_2_any(), props: {    "name":`file`,"size":16,}});}
}


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const FileIcon__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type FileIcon__SvelteComponent_ = ReturnType<typeof FileIcon__SvelteComponent_>;
/*Ωignore_endΩ*/export default FileIcon__SvelteComponent_;