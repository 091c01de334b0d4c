///<reference types="svelte" />
;
  import IconButton from '../components/IconButton.svelte';
  import { app } from '../state/app.ts';
  import type { PanelZoom } from '../state/docks.svelte.ts';
  import { bottomViews } from '../views.ts';
  import { bottomActions, bottomTitles } from './tool-views.ts';
  import ToolWindow from './ToolWindow.svelte';
function $$render() {


  const zooms: Record<PanelZoom, { label: string; next: PanelZoom }> = {
    split: { label: 'Maximize over the editor', next: 'center' },
    center: { label: 'Maximize over everything', next: 'full' },
    full: { label: 'Back to half the window', next: 'split' },
  };

  const view = $derived(app.bottomView);
  const zoom = $derived(zooms[app.panelZoom]);
  const Body = $derived(bottomViews[view]);
;
async () => {


 { const $$_wodniWlooT0C = __sveltets_2_ensureComponent(ToolWindow); const $$_wodniWlooT0 = new $$_wodniWlooT0C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"title":bottomTitles[view],"beta":view === 'proxy',"onClose":() => app.closePanel(),actions:() => { async ()/*Ωignore_positionΩ*/ => {
     { const $$_nottuBnocI0C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI0C({ target: __sveltets_2_any(), props: {           "icon":app.panelZoom === 'full' ? 'collapse' : 'maximize',"iconSize":15,"label":zoom.label,"class":`tw-act`,"onclick":() => app.setPanelZoom(zoom.next),}});}
       for(let { run, ...button } of __sveltets_2_ensureArray(bottomActions(view))){button.label;
       { const $$_nottuBnocI0C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI0C({ target: __sveltets_2_any(), props: {       ...button,"iconSize":15,"class":`tw-act`,"onclick":run,}});}
    }
  };return __sveltets_2_any(0)},}});/*Ωignore_startΩ*/const {actions} = $$_wodniWlooT0.$$prop_def;/*Ωignore_endΩ*/
  
   { const $$_ydoB1C = __sveltets_2_ensureComponent(Body); new $$_ydoB1C({ target: __sveltets_2_any(), props: {}});}
 ToolWindow}
};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const BottomPanel__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type BottomPanel__SvelteComponent_ = ReturnType<typeof BottomPanel__SvelteComponent_>;
/*Ωignore_endΩ*/export default BottomPanel__SvelteComponent_;