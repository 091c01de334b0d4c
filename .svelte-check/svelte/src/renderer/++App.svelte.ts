///<reference types="svelte" />
;
  import { onMount } from 'svelte';
  import type { Leave } from '../shared/wire.ts';
  import { failureText, isRemoteFailure } from './failure.ts';
  import Canvas from './frame/Canvas.svelte';
  import { takeEditCommand } from './frame/edit-commands.ts';
  import { onEarlyKey, onGlobalKey } from './frame/global-keys.ts';
  import Overlays from './frame/Overlays.svelte';
  import StatusBar from './frame/StatusBar.svelte';
  import Toolbar from './toolbar/Toolbar.svelte';
  import { app } from './state/app.ts';
  import { setTerminalTheme } from './terminals/theme.ts';
function $$render() {


  onMount(() => {
    void app.loadRecent();
    void app.restoreLastWorkspace();
    const subscriptions = [tarvik.edit.onCommand(takeEditCommand)];
    window.addEventListener('leave', onleave);
    return () => {
      subscriptions.forEach((unsubscribe) => unsubscribe());
      window.removeEventListener('leave', onleave);
    };
  });

  /** What a page sends while it closes is lost: with anything unsaved it stays until all is on disk. */
  function onbeforeunload(event: BeforeUnloadEvent) {
    if (app.hasUnsaved) event.preventDefault();
  }

  function onleave(event: Event) {
    (event as CustomEvent<Leave>).detail.waitUntil(app.prepareToLeave());
  }

  /** An action whose request fails says why, also where nobody waits for its answer. */
  function onunhandledrejection({ reason }: PromiseRejectionEvent) {
    if (isRemoteFailure(reason)) app.flash(failureText(reason));
  }

  $effect(() => {
    document.documentElement.dataset.theme = app.theme;
    setTerminalTheme(app.theme);
  });
  $effect(() => tarvik.setTheme(app.themeMode));
  $effect(() => {
    const { dataset, style } = document.documentElement;
    dataset.skin = app.skin;
    style.setProperty('--term-border', app.termBorder);
    style.setProperty('--term-title', app.termTitle);
  });
;
async () => {


 { svelteHTML.createElement("svelte:window", {           "onblur":() => void app.saveAll(),"onfocus":() => app.catchUp(),onbeforeunload,"onkeydowncapture":onEarlyKey,onunhandledrejection,"onkeydown":onGlobalKey,});}

 { svelteHTML.createElement("div", { "class":`workbench`,});
   { const $$_rablooT1C = __sveltets_2_ensureComponent(Toolbar); new $$_rablooT1C({ target: __sveltets_2_any(), props: {}});}
   { const $$_savnaC1C = __sveltets_2_ensureComponent(Canvas); new $$_savnaC1C({ target: __sveltets_2_any(), props: {}});}
   { const $$_raBsutatS1C = __sveltets_2_ensureComponent(StatusBar); new $$_raBsutatS1C({ target: __sveltets_2_any(), props: {}});}
 }
 { const $$_syalrevO0C = __sveltets_2_ensureComponent(Overlays); new $$_syalrevO0C({ target: __sveltets_2_any(), props: {}});}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const App__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type App__SvelteComponent_ = ReturnType<typeof App__SvelteComponent_>;
/*Ωignore_endΩ*/export default App__SvelteComponent_;