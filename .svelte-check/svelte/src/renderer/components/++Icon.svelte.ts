///<reference types="svelte" />
;
  import { drawings, marks, outlines, type IconName } from './icons.ts';

 type $$ComponentProps =  { name: IconName | (string & {}); size?: number };function $$render() {


  // A plain text is taken too: agents and stored records carry their icon's name.
  let { name, size = 18 }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  const pick = <T extends object>(table: T) => (Object.hasOwn(table, name) ? table[name as keyof T] : undefined);
  const mark = $derived(pick(marks));
  const drawing = $derived(pick(drawings));
  const Outline = $derived(pick(outlines) ?? outlines.file);
;
async () => {

if(mark){
   { svelteHTML.createElement("svg", {         "class":`icon mark`,"width":size,"height":size,"viewBox":mark.box,"aria-hidden":`true`,});
     { svelteHTML.createElement("path", {  "d":mark.path,});}
   }
} else if (drawing){
   { svelteHTML.createElement("svg", {           "class":['icon', 'drawing', { solid: name === 'record-stop' }],"width":size,"height":size,"viewBox":`0 0 24 24`,"aria-hidden":`true`,});
     { svelteHTML.createElement("path", {  "d":drawing,});}
   }
}else{
   { const $$_eniltuO0C = __sveltets_2_ensureComponent(Outline); new $$_eniltuO0C({ target: __sveltets_2_any(), props: {     "class":`icon`,size,"strokeWidth":1.75,}});}
}


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Icon__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Icon__SvelteComponent_ = ReturnType<typeof Icon__SvelteComponent_>;
/*Ωignore_endΩ*/export default Icon__SvelteComponent_;