///<reference types="svelte" />
;
  import Checkbox from '../components/Checkbox.svelte';
  import { app } from '../state/app.ts';
  import Setting from './Setting.svelte';
function $$render() {

;
async () => {

 { const $$_gnitteS0C = __sveltets_2_ensureComponent(Setting); new $$_gnitteS0C({ target: __sveltets_2_any(), props: { children:() => { return __sveltets_2_any(0); },"title":`Saving`,}});
   { const $$_xobkcehC1C = __sveltets_2_ensureComponent(Checkbox); new $$_xobkcehC1C({ target: __sveltets_2_any(), props: {   children:() => { return __sveltets_2_any(0); },"checked":app.autoSave,"onchange":(event) => app.setAutoSave(event.currentTarget.checked),}});
      
   Checkbox}
 Setting}
};
return { props: {} as Record<string, never>, exports: {}, bindings: "", slots: {}, events: {} }}
const EditorPage__SvelteComponent_ = __sveltets_2_isomorphic_component(__sveltets_2_with_any_event($$render()));
/*Ωignore_startΩ*/type EditorPage__SvelteComponent_ = InstanceType<typeof EditorPage__SvelteComponent_>;
/*Ωignore_endΩ*/export default EditorPage__SvelteComponent_;