///<reference types="svelte" />
;
  import { showOnTop } from './layers.ts';
  import { placeByAnchor } from './placement.ts';
function $$render() {


  const REST_MS = 500;

  let shown = $state.raw<{ text: string; shortcut?: string; owner: HTMLElement } | null>(null);
  let timer: ReturnType<typeof setTimeout> | undefined;

  function hide() {
    clearTimeout(timer);
    shown = null;
  }

  function onpointerover({ target, buttons }: PointerEvent) {
    hide();
    // Only under a cover: any other title is the browser's to show.
    if (buttons !== 0 || !(target instanceof HTMLElement) || !target.matches('.cover')) return;
    const owner = target.closest<HTMLElement>('[title]:not([title=""])');
    if (!owner) return;
    timer = setTimeout(() => {
      if (owner.isConnected) shown = { text: owner.title, shortcut: owner.dataset.shortcut, owner };
    }, REST_MS);
  }

  function place(node: HTMLElement) {
    if (!shown) return;
    showOnTop(node);
    const { left, right, top, bottom } = shown.owner.getBoundingClientRect();
    const { width, height } = node.getBoundingClientRect();
    const start = (left + right - width) / 2;
    const room = { width: innerWidth, height: innerHeight };
    const at = placeByAnchor({ left: start, right, top, bottom }, { width, height }, room);
    node.style.left = `${at.left}px`;
    node.style.top = `${at.top}px`;
  }
;
async () => {


 { svelteHTML.createElement("svelte:document", {         onpointerover,"onpointerdown":hide,"onkeydown":hide,"onwheel":hide,"onpointerleave":hide,});}

if(shown){
  shown; {
     { svelteHTML.createElement("div", {      "class":`tooltip glass`,"popover":`manual`,"aria-hidden":`true`,[Symbol("@attach")]:place,});
      shown.text;if(shown.shortcut){ { svelteHTML.createElement("span", {});shown.shortcut; }}
     }
  }
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Tooltip__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Tooltip__SvelteComponent_ = ReturnType<typeof Tooltip__SvelteComponent_>;
/*Ωignore_endΩ*/export default Tooltip__SvelteComponent_;