///<reference types="svelte" />
;
  import Loading from '../components/Loading.svelte';
  import Splitter from '../components/Splitter.svelte';
  import BottomPanel from '../docks/BottomPanel.svelte';
  import Sidebar from '../docks/Sidebar.svelte';
  import ToolStripe from '../docks/ToolStripe.svelte';
  import { enterPane } from '../panes/enter-pane.ts';
  import Pane from '../panes/Pane.svelte';
  import PaneTree from '../panes/PaneTree.svelte';
  import { app } from '../state/app.ts';
  import type { DockSide } from '../state/docks.svelte.ts';
  import type { PaneGroup } from '../state/layout-tree.ts';
  import { DEVICE_WIDTH_MIN, PANEL_HEIGHT_MIN, SIDEBAR_WIDTH_MIN } from '../state/stored-layout.ts';
  import Welcome from '../welcome/Welcome.svelte';
  import { fitFrame } from './frame-sizes.ts';
function $$render() {
 const pane/*Ωignore_positionΩ*/ = (group: PaneGroup)/*Ωignore_startΩ*/: ReturnType<import('svelte').Snippet>/*Ωignore_endΩ*/ => { async ()/*Ωignore_positionΩ*/ => {
   { const $$_enaP0C = __sveltets_2_ensureComponent(Pane); new $$_enaP0C({ target: __sveltets_2_any(), props: { group,}});}
};return __sveltets_2_any(0)}; const dock/*Ωignore_positionΩ*/ = (side: DockSide)/*Ωignore_startΩ*/: ReturnType<import('svelte').Snippet>/*Ωignore_endΩ*/ => { async ()/*Ωignore_positionΩ*/ => {
   { svelteHTML.createElement("div", {  "class":`side-slot`,});__sveltets_2_ensureType(String, Number, `${sizes[side].size} `); { const $$_rabediS1C = __sveltets_2_ensureComponent(Sidebar); new $$_rabediS1C({ target: __sveltets_2_any(), props: { side,}});} }
};return __sveltets_2_any(0)}; const dockSeam/*Ωignore_positionΩ*/ = (side: DockSide)/*Ωignore_startΩ*/: ReturnType<import('svelte').Snippet>/*Ωignore_endΩ*/ => { async ()/*Ωignore_positionΩ*/ => {
   { const $$_rettilpS0C = __sveltets_2_ensureComponent(Splitter); new $$_rettilpS0C({ target: __sveltets_2_any(), props: {                  "axis":`x`,"invert":side === 'right',"size":sizes[side].size,"min":SIDEBAR_WIDTH_MIN,"max":sizes[side].max,"label":`Resize the ${side} tool window`,"onresize":(width) => app.setDockWidth(side, width),"onreset":() => app.resetDockWidth(side),oncommit,}});}
};return __sveltets_2_any(0)};

  let canvasWidth = $state(0);
  let canvasHeight = $state(0);

  const docked = $derived({
    left: app.leftVisible && app.workspace !== null && app.panelZoom !== 'full',
    right: app.rightVisible && app.workspace !== null && app.panelZoom !== 'full',
  });
  const sizes = $derived(fitFrame({ width: canvasWidth, height: canvasHeight }, docked, app));
  const panelFills = $derived(app.panelVisible && app.panelZoom !== 'split');
  const oncommit = () => app.persistLayout();

  /** The keyboard was in a pane or a tool window last. */
  let typing = false;

  // When the tool window, pane or tab that has the keyboard closes, the pane in front takes it.
  $effect(() => {
    void [docked.left, docked.right, app.panelVisible, app.focusedGroup?.id, app.focusedGroup?.activeId];
    if (typing && document.activeElement === document.body) enterPane(app.focusedGroupId);
  });
;
async () => {








 { svelteHTML.createElement("svelte:document", {  "onfocusin":({ target }) => (typing = (target as Element).closest('.pane, .tool-window') !== null),});}

 { svelteHTML.createElement("div", { "class":`regions`,});
  if(app.workspace){ { const $$_epirtSlooT1C = __sveltets_2_ensureComponent(ToolStripe); new $$_epirtSlooT1C({ target: __sveltets_2_any(), props: {  "side":`left`,}});}}
   { const $$_main1 = svelteHTML.createElement("main", {   "class":['canvas', { bare: !app.workspace }],});canvasWidth= $$_main1.clientWidth;canvasHeight= $$_main1.clientHeight;
    if(docked.left){
      ;__sveltets_2_ensureSnippet(dock('left'));
      ;__sveltets_2_ensureSnippet(dockSeam('left'));
    }

     { svelteHTML.createElement("div", { "class":`middle`,});
      if(!panelFills){
         { svelteHTML.createElement("div", { "class":`editor-slot`,});
          if(app.switchingTo !== null){
             { svelteHTML.createElement("div", { "class":`opening`,}); { const $$_gnidaoL5C = __sveltets_2_ensureComponent(Loading); new $$_gnidaoL5C({ target: __sveltets_2_any(), props: {  "text":`Opening ${app.switchingTo}`,}});} }
          } else if (app.workspace){
             { const $$_eerTenaP4C = __sveltets_2_ensureComponent(PaneTree); new $$_eerTenaP4C({ target: __sveltets_2_any(), props: {          "node":app.layout,pane,"onresize":(split, seam, fraction) => app.resizePane(split, seam, fraction),"oncommit":() => app.commitPaneSizes(),"onreset":(split) => app.equalizePane(split),}});}
          } else if (!app.reopening){
             { const $$_emocleW4C = __sveltets_2_ensureComponent(Welcome); new $$_emocleW4C({ target: __sveltets_2_any(), props: {}});}
          }
         }
      }
      if(app.panelVisible){
        if(!panelFills){
           { const $$_rettilpS3C = __sveltets_2_ensureComponent(Splitter); new $$_rettilpS3C({ target: __sveltets_2_any(), props: {                 "axis":`y`,"invert":true,"size":sizes.panel.size,"min":PANEL_HEIGHT_MIN,"max":sizes.panel.max,"label":`Resize the bottom tool window`,"onresize":(height) => (app.panelHeight = height),"onreset":() => app.resetPanelHeight(),oncommit,}});}
        }
         { svelteHTML.createElement("div", {  "class":['bottom-slot', { fills: panelFills }],});__sveltets_2_ensureType(String, Number, panelFills ? null : `${sizes.panel.size}px`);
           { const $$_lenaPmottoB4C = __sveltets_2_ensureComponent(BottomPanel); new $$_lenaPmottoB4C({ target: __sveltets_2_any(), props: {}});}
         }
      }
     }

    if(app.deviceSectionShown){
       { const $$_rettilpS2C = __sveltets_2_ensureComponent(Splitter); new $$_rettilpS2C({ target: __sveltets_2_any(), props: {                 "axis":`x`,"invert":true,"size":sizes.device.size,"min":DEVICE_WIDTH_MIN,"max":sizes.device.max,"label":`Resize the device section`,"onresize":(width) => app.setDeviceWidth(width),"onreset":() => app.resetDeviceWidth(),oncommit,}});}
       { svelteHTML.createElement("div", {  "class":`device-slot`,});__sveltets_2_ensureType(String, Number, `${sizes.device.size} `); }
    }

    if(docked.right){
      ;__sveltets_2_ensureSnippet(dockSeam('right'));
      ;__sveltets_2_ensureSnippet(dock('right'));
    }
   }
  if(app.workspace){ { const $$_epirtSlooT1C = __sveltets_2_ensureComponent(ToolStripe); new $$_epirtSlooT1C({ target: __sveltets_2_any(), props: {  "side":`right`,}});}}
 }


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Canvas__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Canvas__SvelteComponent_ = ReturnType<typeof Canvas__SvelteComponent_>;
/*Ωignore_endΩ*/export default Canvas__SvelteComponent_;