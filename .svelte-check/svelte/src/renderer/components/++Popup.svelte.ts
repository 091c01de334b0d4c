///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import type { HTMLAttributes } from 'svelte/elements';
  import { keepKeyboard, showOnTop, walkMenu } from './layers.ts';
  import { placeByAnchor } from './placement.ts';


  interface Props extends HTMLAttributes<HTMLDivElement> {
    onClose: () => void;
    align?: 'start' | 'end';
    /** Exactly as wide as the element it belongs to. */
    fit?: boolean;
    maxHeight?: number;
    children: Snippet;
  };function $$render() {



  let {
    onClose,
    align = 'start',
    fit = false,
    maxHeight = Infinity,
    class: extra = 'menu',
    children,
    ...rest
  }: Props = $props();

  function place(node: HTMLElement) {
    const anchor = node.parentElement;
    showOnTop(node);
    if (!anchor) return;
    const follow = () => {
      const at = anchor.getBoundingClientRect();
      if (fit) node.style.width = `${at.width}px`;
      const size = { width: node.offsetWidth, height: Math.min(node.scrollHeight, maxHeight) };
      const { left, top, height } = placeByAnchor(at, size, { width: innerWidth, height: innerHeight }, align);
      Object.assign(node.style, { left: `${left}px`, top: `${top}px`, maxHeight: `${Math.min(height, maxHeight)}px` });
    };
    follow();
    // What it holds may arrive late or be filtered, and the window may change under it.
    const watch = new ResizeObserver(follow);
    watch.observe(node);
    watch.observe(document.documentElement);
    return () => watch.disconnect();
  }

  let popup: HTMLElement;

  const giveBack = keepKeyboard();
  $effect(() => giveBack);

  /** The keyboard does not go on under what covers the window. */
  function closeWhenLeft() {
    if (popup && !popup.parentElement?.contains(document.activeElement)) onClose();
  }

  function onkeydown(event: KeyboardEvent) {
    if (event.defaultPrevented) return;
    if (event.key === 'Tab') return void setTimeout(closeWhenLeft);
    if (event.key === 'Escape') onClose();
    // In a field the arrows are the field's.
    else if (event.target instanceof HTMLInputElement || !walkMenu(event, popup)) return;
    event.preventDefault();
    event.stopPropagation();
  }
;
async () => {


 { svelteHTML.createElement("svelte:window", { onkeydown,});}

  { svelteHTML.createElement("div", {         "class":`scrim`,"role":`presentation`,"popover":`manual`,"onclick":(event) => {
    event.stopPropagation();
    onClose();
  },[Symbol("@attach")]:showOnTop,}); }
 { const $$_div0 = svelteHTML.createElement("div", {       "class":['popup-layer', 'glass', extra],"popover":`manual`,...rest,[Symbol("@attach")]:place,});popup = $$_div0;
  ;__sveltets_2_ensureSnippet(children());
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Popup__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Popup__SvelteComponent_ = ReturnType<typeof Popup__SvelteComponent_>;
/*Ωignore_endΩ*/export default Popup__SvelteComponent_;