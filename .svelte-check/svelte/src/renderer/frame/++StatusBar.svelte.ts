///<reference types="svelte" />
;
  import { app } from '../state/app.ts';
  import { problemCount } from './problem-count.ts';
function $$render() {


  const problems = $derived(problemCount(app.problems));
  const tab = $derived(app.activeTab);
;
async () => {


 { svelteHTML.createElement("footer", { "class":`statusbar`,});
   { svelteHTML.createElement("div", {}); }
   { svelteHTML.createElement("p", {   "class":`flash cut`,"role":`status`,});app.statusMessage; }
   { svelteHTML.createElement("div", { "class":`right`,});
    if(app.runningTaskIds.length > 0){ { svelteHTML.createElement("span", {});app.runningTaskIds.length;  }}
    if(!app.autoSave){
       { svelteHTML.createElement("button", {         "type":`button`,"class":`toggle`,"title":`Autosave is off. Click to turn it on.`,"onclick":() => app.setAutoSave(true),});
          { svelteHTML.createElement("span", {  "class":`cover`,"title":"",}); }
       }
    }
    if(app.dirtyCount > 0){ { svelteHTML.createElement("span", {});app.dirtyCount;  }}
    if(problems){
       { svelteHTML.createElement("span", {     "class":{ wrong: problems.wrong },"title":problems.origin,...__sveltets_2_empty({"data-build-problems":problems.text}),});
        problems.text; { svelteHTML.createElement("span", {  "class":`cover`,"title":"",}); }
       }
    }
    if(tab && tab.kind !== 'media'){ { svelteHTML.createElement("span", {});tab.language; }}
   }
 }


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const StatusBar__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type StatusBar__SvelteComponent_ = ReturnType<typeof StatusBar__SvelteComponent_>;
/*Ωignore_endΩ*/export default StatusBar__SvelteComponent_;