///<reference types="svelte" />
;
  import IconButton from '../components/IconButton.svelte';
function $$render() {

;
async () => {


 { svelteHTML.createElement("div", { "class":`window-buttons`,});
   { const $$_nottuBnocI1C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI1C({ target: __sveltets_2_any(), props: {        "icon":`window-minimize`,"label":`Minimize`,"size":`toolbar`,"onclick":() => tarvik.window.minimize(),}});}
   { const $$_nottuBnocI1C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI1C({ target: __sveltets_2_any(), props: {        "icon":`window-maximize`,"label":`Maximize`,"size":`toolbar`,"onclick":() => tarvik.window.toggleMaximize(),}});}
   { const $$_nottuBnocI1C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI1C({ target: __sveltets_2_any(), props: {        "icon":`close`,"label":`Close Window`,"size":`toolbar`,"onclick":() => tarvik.window.close(),}});}
 }


};
return { props: {} as Record<string, never>, exports: {}, bindings: "", slots: {}, events: {} }}
const WindowButtons__SvelteComponent_ = __sveltets_2_isomorphic_component(__sveltets_2_with_any_event($$render()));
/*Ωignore_startΩ*/type WindowButtons__SvelteComponent_ = InstanceType<typeof WindowButtons__SvelteComponent_>;
/*Ωignore_endΩ*/export default WindowButtons__SvelteComponent_;