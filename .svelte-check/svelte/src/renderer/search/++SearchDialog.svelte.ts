///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import Modal from '../components/Modal.svelte';


  interface Props {
    label: string;
    /** Takes all its height, however little it holds. */
    full?: boolean;
    /** Keys that nothing inside has used. */
    onkeydown?: (event: KeyboardEvent) => void;
    onClose: () => void;
    children: Snippet;
  };function $$render() {



  let { label, full = false, onkeydown, onClose, children }: Props = $props();
;
async () => {


 { const $$_ladoM0C = __sveltets_2_ensureComponent(Modal); new $$_ladoM0C({ target: __sveltets_2_any(), props: {  children:() => { return __sveltets_2_any(0); },onClose,"scrimCloses":`press`,}});
   { svelteHTML.createElement("div", {            "class":['dialog', 'glass', { full }],"role":`dialog`,"aria-modal":`true`,"aria-label":label,"tabindex":-1,onkeydown,});
    ;__sveltets_2_ensureSnippet(children());
   }
 Modal}


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const SearchDialog__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type SearchDialog__SvelteComponent_ = ReturnType<typeof SearchDialog__SvelteComponent_>;
/*Ωignore_endΩ*/export default SearchDialog__SvelteComponent_;