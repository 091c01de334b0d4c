///<reference types="svelte" />
;
  import Dot from '../components/Dot.svelte';
  import Empty from '../components/Empty.svelte';
  import IconButton from '../components/IconButton.svelte';
  import { app } from '../state/app.ts';
function $$render() {


  const GROUPS = ['build', 'run', 'test', 'clean', 'other'] as const;

  const groups = $derived(
    GROUPS.map((name) => ({ name, tasks: app.tasks.filter((task) => task.group === name) })).filter(
      ({ tasks }) => tasks.length > 0,
    ),
  );
;
async () => {


if(app.tasks.length === 0){
   { const $$_ytpmE0C = __sveltets_2_ensureComponent(Empty); new $$_ytpmE0C({ target: __sveltets_2_any(), props: {  "title":`No tasks`,}});}
}
   for(let { name, tasks } of __sveltets_2_ensureArray(groups)){name;
   { svelteHTML.createElement("section", { "aria-label":name,});
     { svelteHTML.createElement("h3", {});name; }
       for(let task of __sveltets_2_ensureArray(tasks)){task.id;
      const running = $derived(app.isTaskRunning(task.id));
       { svelteHTML.createElement("div", { "class":['task', 'list-row', 'one-ring', { running }],});
         { svelteHTML.createElement("button", {       "type":`button`,"class":`run`,"disabled":running,"onclick":() => app.runTask(task.id),});
           { const $$_toD3C = __sveltets_2_ensureComponent(Dot); new $$_toD3C({ target: __sveltets_2_any(), props: {    "tone":running ? 'ok' : 'quiet',"title":running ? 'Running' : undefined,}});}
           { svelteHTML.createElement("span", { "class":`name cut`,});task.name; }
          if(task.description){ { svelteHTML.createElement("span", { "class":`cmd cut`,});task.description; }}
         }
        if(running){
           { const $$_nottuBnocI2C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI2C({ target: __sveltets_2_any(), props: {          "icon":`stop`,"iconSize":14,"label":`Stop`,"tone":`danger`,"onclick":() => app.cancelTask(task.id),}});}
        }
       }
    }
   }
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const TasksView__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type TasksView__SvelteComponent_ = ReturnType<typeof TasksView__SvelteComponent_>;
/*Ωignore_endΩ*/export default TasksView__SvelteComponent_;