///<reference types="svelte" />
;
  import type { DeviceInfo } from '../../shared/devices.ts';
  import Button from '../components/Button.svelte';
  import Dot from '../components/Dot.svelte';
  import Icon from '../components/Icon.svelte';
  import MenuItem from '../components/MenuItem.svelte';
  import Popup from '../components/Popup.svelte';
  import Spinner from '../components/Spinner.svelte';
  import WidgetButton from '../components/WidgetButton.svelte';
  import { app } from '../state/app.ts';
  import { menuGroups } from '../state/device-lists.ts';
function $$render() {
 const state/*Ωignore_positionΩ*/ = (device: DeviceInfo)/*Ωignore_startΩ*/: ReturnType<import('svelte').Snippet>/*Ωignore_endΩ*/ => { async ()/*Ωignore_positionΩ*/ => {
  const now = $derived(app.deviceState(device));
  if(now === 'booting'){ { const $$_rennipS0C = __sveltets_2_ensureComponent(Spinner); new $$_rennipS0C({ target: __sveltets_2_any(), props: {}});}}else{ { const $$_toD0C = __sveltets_2_ensureComponent(Dot); new $$_toD0C({ target: __sveltets_2_any(), props: {  "tone":now === 'online' ? 'ok' : 'quiet',}});}}
};return __sveltets_2_any(0)}; const actions/*Ωignore_positionΩ*/ = (device: DeviceInfo)/*Ωignore_startΩ*/: ReturnType<import('svelte').Snippet>/*Ωignore_endΩ*/ => { async ()/*Ωignore_positionΩ*/ => {
  const { id, name } = $derived(device);
  if(app.deviceState(device) === 'booting'){
     { const $$_nottuB0C = __sveltets_2_ensureComponent(Button); new $$_nottuB0C({ target: __sveltets_2_any(), props: {  children:() => { return __sveltets_2_any(0); },"size":`small`,"bare":true,"busy":true,"disabled":true,}});  Button}
  } else if (device.startable){
     { const $$_nottuB0C = __sveltets_2_ensureComponent(Button); new $$_nottuB0C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"size":`small`,"bare":true,"title":`Start ${name}`,"onclick":closing(() => app.startDevice(id)),}});  Button}
    if(device.providerId === 'android'){
       { const $$_nottuB0C = __sveltets_2_ensureComponent(Button); new $$_nottuB0C({ target: __sveltets_2_any(), props: {        children:() => { return __sveltets_2_any(0); },"size":`small`,"bare":true,"title":`Start ${name} without its saved state (-no-snapshot-load)`,"onclick":closing(() => app.startDevice(id, true)),}});
         
       Button}
    }
  } else if (!device.physical){
     { const $$_nottuB0C = __sveltets_2_ensureComponent(Button); new $$_nottuB0C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"size":`small`,"bare":true,"title":`Stop ${name}`,"onclick":() => app.stopDevice(id),}});  Button}
  }
};return __sveltets_2_any(0)};

  let open = $state(false);
  let making = $state(false);

  const chosen = $derived(app.selectedDevice);
  const groups = $derived(menuGroups(app.devices, (device) => app.deviceState(device)));
  const hasEmulators = $derived(app.devices.some((device) => device.providerId === 'android' && !device.physical));
  /** Why nothing runs on the chosen device at once. */
  const note = $derived.by(() => {
    if (!chosen || ['online', 'booting'].includes(app.deviceState(chosen))) return null;
    return chosen.physical ? 'Plug in and unlock' : 'Starts on Run';
  });

  function toggle() {
    open = !open;
    making = false;
    if (open) void app.loadEmulatorProfiles();
  }

  function closing(run: () => unknown) {
    return () => {
      open = false;
      void run();
    };
  }

  function detailOf(device: DeviceInfo): string {
    const isGone = device.physical && ['offline', 'unknown'].includes(device.state);
    return isGone ? 'Disconnected' : device.description || device.providerLabel;
  }
;
async () => {






if(app.devices.length > 0){
   { svelteHTML.createElement("div", { "class":`device-menu`,});
     { const $$_nottuBtegdiW1C = __sveltets_2_ensureComponent(WidgetButton); new $$_nottuBtegdiW1C({ target: __sveltets_2_any(), props: {          children:() => { return __sveltets_2_any(0); },open,"modest":true,"chevron":true,"data-tour":`devices`,"title":chosen ? `Builds target ${chosen.name}` : 'No device chosen for builds',"onclick":toggle,}});
      if(chosen){;__sveltets_2_ensureSnippet(state(chosen));}
       { svelteHTML.createElement("span", { "class":['widget-label', 'cut', { none: !chosen }],});chosen?.name ?? 'No device'; }
     WidgetButton}
    if(open){
       { const $$_pupoP1C = __sveltets_2_ensureComponent(Popup); new $$_pupoP1C({ target: __sveltets_2_any(), props: {       children:() => { return __sveltets_2_any(0); },"align":`end`,"class":`menu popup devices`,"maxHeight":560,"onClose":() => (open = false),}});
           for(let { title, devices } of __sveltets_2_ensureArray(groups)){title;
           { svelteHTML.createElement("h3", {});title; }
             for(let device of __sveltets_2_ensureArray(devices)){device.id;
            const error = $derived(app.deviceErrors.get(device.id));
             { svelteHTML.createElement("div", { "class":`entry`,});
               { svelteHTML.createElement("button", {           "type":`button`,"role":`menuitemradio`,"aria-checked":device === chosen,"class":`row item`,"onclick":closing(() => app.selectDevice(device.id)),});
                 { svelteHTML.createElement("span", { "class":`check`,});
                  if(device === chosen){ { const $$_nocI5C = __sveltets_2_ensureComponent(Icon); new $$_nocI5C({ target: __sveltets_2_any(), props: {    "name":`check`,"size":14,}});}}
                 }
                ;__sveltets_2_ensureSnippet(state(device));
                 { svelteHTML.createElement("span", { "class":`words`,});
                   { svelteHTML.createElement("span", { "class":`cut`,});device.name; }
                   { svelteHTML.createElement("span", { "class":`detail`,});detailOf(device); }
                 }
               }
              ;__sveltets_2_ensureSnippet(actions(device));
             }
            if(error){
               { svelteHTML.createElement("p", {   "class":`error`,"role":`alert`,});error; }
            } else if (note && device === chosen){
               { svelteHTML.createElement("p", { "class":`note`,});note; }
            }
          }
        }
         { svelteHTML.createElement("hr", {});}
        if(hasEmulators && app.emulatorProfiles.length > 0){
           { const $$_metIuneM2C = __sveltets_2_ensureComponent(MenuItem); new $$_metIuneM2C({ target: __sveltets_2_any(), props: {           children:() => { return __sveltets_2_any(0); },"icon":`plus`,"label":app.creatingEmulator ? 'Making Emulator…' : 'New Emulator',"disabled":app.creatingEmulator,"aria-expanded":making,"onclick":() => (making = !making),}});
             { svelteHTML.createElement("span", { "class":['turn', { making }],});
              if(app.creatingEmulator){ { const $$_rennipS4C = __sveltets_2_ensureComponent(Spinner); new $$_rennipS4C({ target: __sveltets_2_any(), props: {}});}}else{ { const $$_nocI4C = __sveltets_2_ensureComponent(Icon); new $$_nocI4C({ target: __sveltets_2_any(), props: {    "name":`chevron`,"size":14,}});}}
             }
           MenuItem}
          if(making){
               for(let { id, label } of __sveltets_2_ensureArray(app.emulatorProfiles)){id;
               { const $$_metIuneM2C = __sveltets_2_ensureComponent(MenuItem); new $$_metIuneM2C({ target: __sveltets_2_any(), props: {     "class":`profile`,label,"onclick":closing(() => app.createEmulator(id, label)),}});}
            }
          }
        }
         { const $$_metIuneM2C = __sveltets_2_ensureComponent(MenuItem); new $$_metIuneM2C({ target: __sveltets_2_any(), props: {       "icon":`refresh`,"label":app.devicesLoading ? 'Looking…' : 'Refresh',"onclick":() => app.refreshDevices(),}});}
       Popup}
    }
   }
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const DeviceMenu__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type DeviceMenu__SvelteComponent_ = ReturnType<typeof DeviceMenu__SvelteComponent_>;
/*Ωignore_endΩ*/export default DeviceMenu__SvelteComponent_;