///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import Splitter from '../components/Splitter.svelte';
  import type { LayoutNode, PaneGroup } from '../state/layout-tree.ts';
  import { boxStyle, measureSeam, placePanes } from './pane-layout.ts';


  interface Props {
    node: LayoutNode;
    /** Draws one pane. */
    pane: Snippet<[PaneGroup]>;
    onresize: (splitId: string, seam: number, fraction: number) => void;
    oncommit: () => void;
    onreset: (splitId: string) => void;
    /** No pane is dragged smaller than this. */
    min?: number;
  };function $$render() {



  let { node, pane, onresize, oncommit, onreset, min = 140 }: Props = $props();

  let width = $state(0);
  let height = $state(0);
  const pieces = $derived(placePanes(node));
;
async () => {

 { const $$_div0 = svelteHTML.createElement("div", {   "class":`pane-tree`,});width= $$_div0.clientWidth;height= $$_div0.clientHeight;
     for(let piece of __sveltets_2_ensureArray(pieces)){piece.key;
    if(piece.group){
      
      const group = $derived(piece.group);
       { svelteHTML.createElement("div", {   "class":`place`,"style":boxStyle(piece.box),});;__sveltets_2_ensureSnippet(pane(group)); }
    }else{
      const axis = $derived(piece.direction === 'row' ? 'x' : 'y');
      const seam = $derived(measureSeam(piece, axis === 'x' ? width : height, min));
       { const $$_rettilpS1C = __sveltets_2_ensureComponent(Splitter); new $$_rettilpS1C({ target: __sveltets_2_any(), props: {                  axis,"size":seam.size,min,"max":seam.max,"class":`seam`,"style":boxStyle(piece.box),"label":`Resize the pane`,"onresize":(next) => onresize(piece.splitId, piece.index, seam.toShare(next)),oncommit,"onreset":() => onreset(piece.splitId),}});}
    }
  }
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const PaneTree__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type PaneTree__SvelteComponent_ = ReturnType<typeof PaneTree__SvelteComponent_>;
/*Ωignore_endΩ*/export default PaneTree__SvelteComponent_;