///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import type { HTMLAttributes } from 'svelte/elements';
  import { scrollToRow, visibleRange } from './virtual-rows.ts';
function $$render<Row>() {


  interface Props extends Omit<HTMLAttributes<HTMLDivElement>, 'children'> {
    rows: readonly Row[];
    rowHeight: number;
    row: Snippet<[Row, number]>;
    /** What keeps a row itself while others come and go around it; its place does where nothing else is given. */
    key?: (row: Row, index: number) => unknown;
    /** How many rows beyond each edge are drawn too. */
    overscan?: number;
    /** Its height as drawn. */
    view?: number;
  }

  let {
    rows,
    rowHeight,
    row,
    key = (_, index) => index,
    overscan,
    view = $bindable(0),
    class: extra,
    ...rest
  }: Props = $props()/*Ωignore_startΩ*/;view;/*Ωignore_endΩ*/;

  let list: HTMLDivElement;
  let offset = $state(0);
  const range = $derived(visibleRange(offset, view, rowHeight, rows.length, overscan));

   function reveal(index: number) {
    scrollTo(scrollToRow(index, list.scrollTop, list.clientHeight, rowHeight));
  }

   function scrollTo(top: number) {
    if (top === list.scrollTop) return;
    list.scrollTop = top;
    offset = list.scrollTop;
  }
;
async () => {


  { const $$_div0 = svelteHTML.createElement("div", {       "class":['virtual', extra],"onscroll":() => (offset = list.scrollTop),...rest,});list = $$_div0;view= $$_div0.clientHeight;
  
   { svelteHTML.createElement("div", {  });__sveltets_2_ensureType(String, Number, `${rows.length * rowHeight} `);__sveltets_2_ensureType(String, Number, `${range[0] * rowHeight} `);
        for(let item of __sveltets_2_ensureArray(rows.slice(...range))){let index = 1;key(item, range[0] + index);
      ;__sveltets_2_ensureSnippet(row(item, range[0] + index));
    }
   }
 }


};
return { props: {} as any as Props, exports: {} as any as { reveal: typeof reveal,scrollTo: typeof scrollTo }, bindings: __sveltets_$$bindings('view'), slots: {}, events: {} }}
class __sveltets_Render<Row> {
    props(): ReturnType<typeof $$render<Row>>['props'] { return null as any; }
    events(): ReturnType<typeof $$render<Row>>['events'] { return null as any; }
    slots(): ReturnType<typeof $$render<Row>>['slots'] { return null as any; }
    bindings() { return __sveltets_$$bindings('view'); }
    exports() { return $$render<Row>().exports; }
}

interface $$IsomorphicComponent {
    new <Row>(options: import('svelte').ComponentConstructorOptions<ReturnType<__sveltets_Render<Row>['props']>>): import('svelte').SvelteComponent<ReturnType<__sveltets_Render<Row>['props']>, ReturnType<__sveltets_Render<Row>['events']>, ReturnType<__sveltets_Render<Row>['slots']>> & { $$bindings?: ReturnType<__sveltets_Render<Row>['bindings']> } & ReturnType<__sveltets_Render<Row>['exports']>;
    <Row>(internal: unknown, props: ReturnType<__sveltets_Render<Row>['props']> & {}): ReturnType<__sveltets_Render<Row>['exports']>;
    z_$$bindings?: ReturnType<__sveltets_Render<any>['bindings']>;
}
const VirtualList__SvelteComponent_: $$IsomorphicComponent = null as any;
/*Ωignore_startΩ*/type VirtualList__SvelteComponent_<Row> = InstanceType<typeof VirtualList__SvelteComponent_<Row>>;
/*Ωignore_endΩ*/export default VirtualList__SvelteComponent_;