///<reference types="svelte" />
;
  import IconButton from '../components/IconButton.svelte';
  import { app } from '../state/app.ts';
  import type { DockSide } from '../state/docks.svelte.ts';
  import { sideViews } from '../views.ts';
  import { headActions, sideTitle } from './tool-views.ts';
  import ToolWindow from './ToolWindow.svelte';

 type $$ComponentProps =  { side: DockSide };function $$render() {


  let { side }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  const view = $derived(app.dockView(side));
  const Body = $derived(sideViews[view]);

  let frame: ToolWindow;
  $effect(() => {
    if (app.wantedView !== view) return;
    app.wantedView = null;
    frame.takeKeyboard();
  });
;
async () => {


 { const $$_wodniWlooT0C = __sveltets_2_ensureComponent(ToolWindow); const $$_wodniWlooT0 = new $$_wodniWlooT0C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"title":sideTitle(view),"onClose":() => app.setDockVisible(side, false),actions:() => { async ()/*Ωignore_positionΩ*/ => {
       for(let { run, ...button } of __sveltets_2_ensureArray(headActions(view))){button.label;
       { const $$_nottuBnocI0C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI0C({ target: __sveltets_2_any(), props: {       ...button,"iconSize":15,"class":`tw-action`,"onclick":run,}});}
    }
  };return __sveltets_2_any(0)},}});frame = $$_wodniWlooT0;/*Ωignore_startΩ*/const {actions} = $$_wodniWlooT0.$$prop_def;/*Ωignore_endΩ*/
  
   { const $$_ydoB1C = __sveltets_2_ensureComponent(Body); new $$_ydoB1C({ target: __sveltets_2_any(), props: {}});}
 ToolWindow}
};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Sidebar__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Sidebar__SvelteComponent_ = ReturnType<typeof Sidebar__SvelteComponent_>;
/*Ωignore_endΩ*/export default Sidebar__SvelteComponent_;