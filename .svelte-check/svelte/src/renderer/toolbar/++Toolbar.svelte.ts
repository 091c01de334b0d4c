///<reference types="svelte" />
;
  import Icon from '../components/Icon.svelte';
  import BranchWidget from '../git/BranchWidget.svelte';
  import { platform } from '../platform.ts';
  import { app } from '../state/app.ts';
  import DeviceMenu from './DeviceMenu.svelte';
  import LayoutMenu from './LayoutMenu.svelte';
  import RunGroup from './RunGroup.svelte';
  import VariantMenu from './VariantMenu.svelte';
  import WindowButtons from './WindowButtons.svelte';
function $$render() {


  const searchKeys = platform === 'mac' ? '⇧⇧' : 'Shift Shift';
;
async () => {


 { svelteHTML.createElement("header", { "class":`toolbar`,});
   { svelteHTML.createElement("div", { "class":`left`,});
    if(app.workspace){ { const $$_tegdiWhcnarB2C = __sveltets_2_ensureComponent(BranchWidget); new $$_tegdiWhcnarB2C({ target: __sveltets_2_any(), props: {}});}}
   }
   { svelteHTML.createElement("div", { "class":`center`,});
    if(app.workspace){
       { svelteHTML.createElement("button", {             "type":`button`,"class":`search`,...__sveltets_2_empty({"data-tour":`search`}),"title":`Search files (${searchKeys})`,"aria-label":`Search files`,"onclick":() => app.openPalette('file'),});
         { const $$_nocI3C = __sveltets_2_ensureComponent(Icon); new $$_nocI3C({ target: __sveltets_2_any(), props: {    "name":`search`,"size":15,}});}
         { svelteHTML.createElement("span", { "class":`words`,});  }
         { svelteHTML.createElement("kbd", {});searchKeys; }
         { svelteHTML.createElement("span", {  "class":`cover`,"title":"",}); }
       }
    }
   }
   { svelteHTML.createElement("div", { "class":`right`,});
     { const $$_uneMeciveD2C = __sveltets_2_ensureComponent(DeviceMenu); new $$_uneMeciveD2C({ target: __sveltets_2_any(), props: {}});}
     { const $$_uneMtnairaV2C = __sveltets_2_ensureComponent(VariantMenu); new $$_uneMtnairaV2C({ target: __sveltets_2_any(), props: {}});}
     { const $$_puorGnuR2C = __sveltets_2_ensureComponent(RunGroup); new $$_puorGnuR2C({ target: __sveltets_2_any(), props: {}});}
    if(app.workspace){ { const $$_uneMtuoyaL2C = __sveltets_2_ensureComponent(LayoutMenu); new $$_uneMtuoyaL2C({ target: __sveltets_2_any(), props: {}});}}
     { const $$_snottuBwodniW2C = __sveltets_2_ensureComponent(WindowButtons); new $$_snottuBwodniW2C({ target: __sveltets_2_any(), props: {}});}
   }
 }


};
return { props: {} as Record<string, never>, exports: {}, bindings: "", slots: {}, events: {} }}
const Toolbar__SvelteComponent_ = __sveltets_2_isomorphic_component(__sveltets_2_with_any_event($$render()));
/*Ωignore_startΩ*/type Toolbar__SvelteComponent_ = InstanceType<typeof Toolbar__SvelteComponent_>;
/*Ωignore_endΩ*/export default Toolbar__SvelteComponent_;