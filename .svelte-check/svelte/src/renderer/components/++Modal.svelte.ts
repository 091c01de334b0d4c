///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import { isFrontmost, showModal } from './layers.ts';


  interface Props {
    onClose: () => void;
    /** "press": without waiting for the button to come up. */
    scrimCloses?: boolean | 'press';
    class?: string;
    children: Snippet;
  };function $$render() {



  let { onClose, scrimCloses = true, class: extra, children }: Props = $props();

  let scrim = $state<HTMLDialogElement>();
  // A drag that selects text inside and ends outside clicks the scrim too.
  let pressedInside = false;

  function close(event: Event) {
    event.preventDefault();
    event.stopPropagation();
    onClose();
  }

  function onkeydown(event: KeyboardEvent) {
    if (event.key === 'Escape' && !event.defaultPrevented && isFrontmost(scrim)) close(event);
  }

  function onpointerdown(event: PointerEvent) {
    pressedInside = event.target !== scrim;
    if (!pressedInside && scrimCloses === 'press') onClose();
  }

  function onclick(event: MouseEvent) {
    if (event.target === scrim && !pressedInside && scrimCloses) onClose();
    pressedInside = false;
  }
;
async () => {


 { svelteHTML.createElement("svelte:window", { onkeydown,});}


  { const $$_dialog0 = svelteHTML.createElement("dialog", {           "class":['scrim', extra],"closedby":`none`,"oncancel":(event) => event.preventDefault(),onpointerdown,onclick,onkeydown,[Symbol("@attach")]:showModal,});scrim = $$_dialog0;
  ;__sveltets_2_ensureSnippet(children());
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Modal__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Modal__SvelteComponent_ = ReturnType<typeof Modal__SvelteComponent_>;
/*Ωignore_endΩ*/export default Modal__SvelteComponent_;