///<reference types="svelte" />
;
  import Icon from '../components/Icon.svelte';
  import { drag } from './drag.svelte.ts';
function $$render() {

;
async () => {


if(drag.payload){
   { svelteHTML.createElement("div", {  "class":`ghost glass`,});__sveltets_2_ensureType(String, Number, ` ${drag.x + 14} ${drag.y + 12} `);
     { const $$_nocI1C = __sveltets_2_ensureComponent(Icon); new $$_nocI1C({ target: __sveltets_2_any(), props: {    "name":drag.payload.item.kind === 'terminal' ? 'terminal' : 'file',"size":14,}});}
     { svelteHTML.createElement("span", { "class":`cut`,});drag.payload.label; }
   }
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: "", slots: {}, events: {} }}
const DragGhost__SvelteComponent_ = __sveltets_2_isomorphic_component(__sveltets_2_with_any_event($$render()));
/*Ωignore_startΩ*/type DragGhost__SvelteComponent_ = InstanceType<typeof DragGhost__SvelteComponent_>;
/*Ωignore_endΩ*/export default DragGhost__SvelteComponent_;