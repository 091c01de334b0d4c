///<reference types="svelte" />
;
  const load = () => import('./CodeEditor.svelte');

  /** Once the window stands and nobody waits for it, so that the first file opens at once. */
  const UNHURRIED = 2_000;
  setTimeout(() => globalThis.requestIdleCallback?.(() => void load()), UNHURRIED);
;;

  import Loading from '../components/Loading.svelte';

 type $$ComponentProps =  { id: string | null; groupId: string };function $$render() {


  let props:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();
;
async () => {




   { 
   { svelteHTML.createElement("div", { "class":`wait`,}); { const $$_gnidaoL1C = __sveltets_2_ensureComponent(Loading); new $$_gnidaoL1C({ target: __sveltets_2_any(), props: {  "text":`Opening the editor`,}});} }
const $$_value = await (load());{ const { default: CodeEditor } = $$_value; 
   { const $$_rotidEedoC0C = __sveltets_2_ensureComponent(CodeEditor); new $$_rotidEedoC0C({ target: __sveltets_2_any(), props: { ...props,}});}
}}


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const FileEditor__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type FileEditor__SvelteComponent_ = ReturnType<typeof FileEditor__SvelteComponent_>;
/*Ωignore_endΩ*/export default FileEditor__SvelteComponent_;