///<reference types="svelte" />
;
  import { tick } from 'svelte';
  import RemoteProgress from '../git/RemoteProgress.svelte';
  import DragGhost from '../panes/DragGhost.svelte';
  import Tooltip from '../components/Tooltip.svelte';
  import KeymapHelp from '../keymap/KeymapHelp.svelte';
  import TabSwitcher from '../panes/TabSwitcher.svelte';
  import CommandPalette from '../search/CommandPalette.svelte';
  import FindPopup from '../search/FindPopup.svelte';
  import Settings from '../settings/Settings.svelte';
  import { app } from '../state/app.ts';
  import FileLinkCard from '../terminals/FileLinkCard.svelte';
  import CloseQuestion from './CloseQuestion.svelte';
function $$render() {


  async function closeSearch(error: unknown, reset: () => void) {
    console.error(error);
    app.paletteOpen = app.findPopupOpen = false;
    app.flash('Search hit an error and closed. Open it again.');
    // Until then nothing is drawn there any more, and not before the error has been dealt with.
    await tick();
    reset();
  }
;
async () => {


app.closeQuestion; {
  if(app.closeQuestion){ { const $$_noitseuQesolC0C = __sveltets_2_ensureComponent(CloseQuestion); new $$_noitseuQesolC0C({ target: __sveltets_2_any(), props: {  "asked":app.closeQuestion,}});}}
}
if(app.settingsOpen){ { const $$_sgnitteS0C = __sveltets_2_ensureComponent(Settings); new $$_sgnitteS0C({ target: __sveltets_2_any(), props: {}});}}
if(app.keymapHelpOpen){ { const $$_pleHpamyeK0C = __sveltets_2_ensureComponent(KeymapHelp); new $$_pleHpamyeK0C({ target: __sveltets_2_any(), props: {}});}}
 { svelteHTML.createElement("svelte:boundary", {  "onerror":closeSearch,failed:() => { async ()/*Ωignore_positionΩ*/ => {};return __sveltets_2_any(0)},});if(app.paletteOpen){ { const $$_ettelaPdnammoC1C = __sveltets_2_ensureComponent(CommandPalette); new $$_ettelaPdnammoC1C({ target: __sveltets_2_any(), props: {}});}}
  if(app.findPopupOpen){ { const $$_pupoPdniF1C = __sveltets_2_ensureComponent(FindPopup); new $$_pupoPdniF1C({ target: __sveltets_2_any(), props: {}});}}
  
 }
 { const $$_draCkniLeliF0C = __sveltets_2_ensureComponent(FileLinkCard); new $$_draCkniLeliF0C({ target: __sveltets_2_any(), props: {}});}
 { const $$_rehctiwSbaT0C = __sveltets_2_ensureComponent(TabSwitcher); new $$_rehctiwSbaT0C({ target: __sveltets_2_any(), props: {}});}
 { const $$_tsohGgarD0C = __sveltets_2_ensureComponent(DragGhost); new $$_tsohGgarD0C({ target: __sveltets_2_any(), props: {}});}
 { const $$_ssergorPetomeR0C = __sveltets_2_ensureComponent(RemoteProgress); new $$_ssergorPetomeR0C({ target: __sveltets_2_any(), props: {}});}
 { const $$_pitlooT0C = __sveltets_2_ensureComponent(Tooltip); new $$_pitlooT0C({ target: __sveltets_2_any(), props: {}});}
};
return { props: {} as Record<string, never>, exports: {}, bindings: "", slots: {}, events: {} }}
const Overlays__SvelteComponent_ = __sveltets_2_isomorphic_component(__sveltets_2_with_any_event($$render()));
/*Ωignore_startΩ*/type Overlays__SvelteComponent_ = InstanceType<typeof Overlays__SvelteComponent_>;
/*Ωignore_endΩ*/export default Overlays__SvelteComponent_;