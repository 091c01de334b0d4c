///<reference types="svelte" />
;
  export interface ContextMenuItem {
    label: string;
    run: () => unknown;
    shortcut?: string;
    danger?: boolean;
    separatorBefore?: boolean;
  }
;;

  import { showOnTop, walkMenu } from './layers.ts';
  import MenuItem from './MenuItem.svelte';
  import { placeAtPointer } from './placement.ts';


  interface Props {
    x: number;
    y: number;
    items: ContextMenuItem[];
    onClose: () => void;
  };function $$render() {



  let { x, y, items, onClose }: Props = $props();

  let menu: HTMLElement;
  const typing = document.activeElement;

  function place(node: HTMLElement) {
    showOnTop(node);
    const at = placeAtPointer(x, y, node.getBoundingClientRect(), { width: innerWidth, height: innerHeight });
    node.style.left = `${at.left}px`;
    node.style.top = `${at.top}px`;
  }

  /** Gives the keyboard back where an arrow took it from. */
  function close() {
    if (menu.contains(document.activeElement) && typing instanceof HTMLElement) typing.focus();
    onClose();
  }

  async function choose(item: ContextMenuItem) {
    close();
    await item.run();
  }

  // The keyboard stays where it was until an arrow asks for the menu; the view behind must not see these keys.
  function onkeydown(event: KeyboardEvent) {
    if (event.key === 'Escape') close();
    else if (!walkMenu(event, menu)) return;
    event.preventDefault();
    event.stopPropagation();
  }
;
async () => {




 { svelteHTML.createElement("svelte:window", {  "onkeydowncapture":onkeydown,});}

  { svelteHTML.createElement("div", {             "class":`scrim`,"role":`presentation`,"popover":`manual`,"onmousedown":(event) => event.preventDefault(),"onclick":close,"oncontextmenu":(event) => {
    event.preventDefault();
    close();
  },[Symbol("@attach")]:showOnTop,}); }
  { const $$_div0 = svelteHTML.createElement("div", {            "class":`menu glass`,"role":`menu`,"tabindex":-1,"popover":`manual`,"onmousedown":(event) => event.preventDefault(),[Symbol("@attach")]:place,});menu = $$_div0;
      for(let item of __sveltets_2_ensureArray(items)){let index = 1;index;
    if(item.separatorBefore){ { svelteHTML.createElement("hr", {});}}
     { const $$_metIuneM1C = __sveltets_2_ensureComponent(MenuItem); new $$_metIuneM1C({ target: __sveltets_2_any(), props: {           "label":item.label,"shortcut":item.shortcut,"danger":item.danger,"title":item.label.length > 40 ? item.label : undefined,"onclick":() => choose(item),}});}
  }
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const ContextMenu__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type ContextMenu__SvelteComponent_ = ReturnType<typeof ContextMenu__SvelteComponent_>;
/*Ωignore_endΩ*/export default ContextMenu__SvelteComponent_;