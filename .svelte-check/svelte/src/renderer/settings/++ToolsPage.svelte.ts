///<reference types="svelte" />
;
  import Switch from '../components/Switch.svelte';
  import Setting from './Setting.svelte';
function $$render() {

;
async () => {

 { const $$_gnitteS0C = __sveltets_2_ensureComponent(Setting); new $$_gnitteS0C({ target: __sveltets_2_any(), props: {  children:() => { return __sveltets_2_any(0); },"title":`Proxy`,"beta":true,}});
   { svelteHTML.createElement("p", { "class":`line`,}); { const $$_hctiwS2C = __sveltets_2_ensureComponent(Switch); new $$_hctiwS2C({ target: __sveltets_2_any(), props: {      "checked":false,"label":`Show Proxy`,"disabled":true,"onchange":() => {},}});}  }
   { svelteHTML.createElement("p", { "class":`hint`,});             }
   { svelteHTML.createElement("p", { "class":`hint`,});         }
 Setting}
};
return { props: {} as Record<string, never>, exports: {}, bindings: "", slots: {}, events: {} }}
const ToolsPage__SvelteComponent_ = __sveltets_2_isomorphic_component(__sveltets_2_with_any_event($$render()));
/*Ωignore_startΩ*/type ToolsPage__SvelteComponent_ = InstanceType<typeof ToolsPage__SvelteComponent_>;
/*Ωignore_endΩ*/export default ToolsPage__SvelteComponent_;