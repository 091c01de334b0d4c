///<reference types="svelte" />
;
  import Link from '../components/Link.svelte';
  import Report from '../components/Report.svelte';
  import { app } from '../state/app.ts';
  import type { RemoteOutcome } from '../state/remotes.svelte.ts';
function $$render() {


  const outcome = $derived(app.gitRemoteOutcome);

  /** The report whose details are open, and the one that was copied: a new report starts with neither. */
  let opened = $state.raw<RemoteOutcome | null>(null);
  let copied = $state.raw<RemoteOutcome | null>(null);
  const isOpen = $derived(outcome !== null && opened === outcome);

  function toggleDetails() {
    opened = isOpen ? null : outcome;
    if (opened) app.holdRemoteOutcome();
  }

  function copy() {
    tarvik.clipboard.writeText(outcome?.detail ?? '');
    copied = outcome;
  }
;
async () => {


if(app.gitRemoteOp){
   { svelteHTML.createElement("div", { "class":`corner`,}); { const $$_tropeR1C = __sveltets_2_ensureComponent(Report); new $$_tropeR1C({ target: __sveltets_2_any(), props: {    "class":`remote`,"text":`${app.gitRemoteOp}…`,}});} }
} else if (outcome){
  const { text, failed, detail, action } = $derived(outcome);
   { svelteHTML.createElement("div", { "class":`corner`,});
     { const $$_tropeR1C = __sveltets_2_ensureComponent(Report); const $$_tropeR1 = new $$_tropeR1C({ target: __sveltets_2_any(), props: {          children:() => { return __sveltets_2_any(0); },"class":['remote', { failed }],"icon":failed ? 'problem' : 'commit',"tone":failed ? 'danger' : 'ok',text,"onClose":() => app.clearRemoteOutcome(),actions:() => { async ()/*Ωignore_positionΩ*/ => {
        if(action){
           { const $$_kniL0C = __sveltets_2_ensureComponent(Link); new $$_kniL0C({ target: __sveltets_2_any(), props: {   children:() => { return __sveltets_2_any(0); },"danger":action.danger,"onclick":() => app.runRemoteOutcomeAction(),}});action.label; Link}
        }
        if(detail){
           { const $$_kniL0C = __sveltets_2_ensureComponent(Link); new $$_kniL0C({ target: __sveltets_2_any(), props: {   children:() => { return __sveltets_2_any(0); },"aria-expanded":isOpen,"onclick":toggleDetails,}});isOpen ? 'Hide' : 'Details'; Link}
        }
      };return __sveltets_2_any(0)},}});/*Ωignore_startΩ*/const {actions} = $$_tropeR1.$$prop_def;/*Ωignore_endΩ*/
      
      if(isOpen){
         { svelteHTML.createElement("div", { "class":`detail`,});
           { svelteHTML.createElement("pre", {});detail; }
           { const $$_kniL3C = __sveltets_2_ensureComponent(Link); new $$_kniL3C({ target: __sveltets_2_any(), props: { children:() => { return __sveltets_2_any(0); },"onclick":copy,}});copied === outcome ? 'Copied' : 'Copy'; Link}
         }
      }
     Report}
   }
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const RemoteProgress__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type RemoteProgress__SvelteComponent_ = ReturnType<typeof RemoteProgress__SvelteComponent_>;
/*Ωignore_endΩ*/export default RemoteProgress__SvelteComponent_;