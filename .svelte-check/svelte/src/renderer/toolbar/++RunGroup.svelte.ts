///<reference types="svelte" />
;
  import Button from '../components/Button.svelte';
  import IconButton from '../components/IconButton.svelte';
  import WidgetButton from '../components/WidgetButton.svelte';
  import { actionShortcut } from '../keymap/keymap.svelte.ts';
  import { app } from '../state/app.ts';
function $$render() {


  const deploys = $derived(app.canRunProject);
  const task = $derived(app.primaryTask);
  const runId = $derived(deploys ? app.runSessionId : task?.id);
  const buildId = $derived(app.canBuildProject ? app.runSessionId : app.buildTask?.id);
  const running = $derived(runId !== undefined && app.isTaskRunning(runId));
  const building = $derived(buildId !== undefined && app.isTaskRunning(buildId));

  const variant = $derived(app.selectedVariant?.name ?? '');
  const buildLabel = $derived(app.canBuildProject ? `Build ${variant}`.trim() : `Build: ${app.buildTask?.name}`);
  const runLabel = $derived(deploys ? `Run ${variant} on ${app.selectedDevice?.name ?? 'the chosen device'}` : 'Run');
;
async () => {


if(app.gradleStale){
   { const $$_nottuB0C = __sveltets_2_ensureComponent(Button); new $$_nottuB0C({ target: __sveltets_2_any(), props: {            children:() => { return __sveltets_2_any(0); },"bare":true,"busy":app.syncing,"disabled":app.syncing,"icon":`refresh`,"title":`Gradle files changed since the last sync. Run will sync first.`,"onclick":() => app.syncGradle(),}});
    app.syncing ? 'Syncing…' : 'Sync';
   Button}
}
if(deploys || task){
   { svelteHTML.createElement("hr", {});}
   { svelteHTML.createElement("div", { "class":`run-group`,});
    if(!deploys && task){
       { const $$_nottuBtegdiW1C = __sveltets_2_ensureComponent(WidgetButton); new $$_nottuBtegdiW1C({ target: __sveltets_2_any(), props: {           children:() => { return __sveltets_2_any(0); },"open":false,"modest":true,"chevron":true,"aria-haspopup":undefined,"aria-expanded":undefined,"onclick":() => app.showSide('tasks'),}});
         { svelteHTML.createElement("span", { "class":`cut`,});task.name; }
       WidgetButton}
    }
    if(buildId !== undefined){
       { const $$_nottuBnocI1C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI1C({ target: __sveltets_2_any(), props: {               "icon":`build`,"size":`toolbar`,"label":buildLabel,"shortcut":actionShortcut('run.build'),"busy":building,"disabled":building || running,"onclick":() => app.runBuildTask(),}});}
    }
    
     { const $$_nottuBnocI1C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI1C({ target: __sveltets_2_any(), props: {               "icon":running ? 'stop' : 'run',"size":`toolbar`,"tone":running ? 'danger' : 'ok',"data-tour":running ? undefined : 'run',"label":running ? 'Stop' : runLabel,"shortcut":running ? undefined : actionShortcut('run.run'),"onclick":() => (running ? app.cancelTask(runId) : app.runPrimaryTask()),}});}
   }
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const RunGroup__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type RunGroup__SvelteComponent_ = ReturnType<typeof RunGroup__SvelteComponent_>;
/*Ωignore_endΩ*/export default RunGroup__SvelteComponent_;