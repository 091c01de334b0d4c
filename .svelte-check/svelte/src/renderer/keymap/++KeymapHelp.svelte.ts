///<reference types="svelte" />
;
  import Empty from '../components/Empty.svelte';
  import Field from '../components/Field.svelte';
  import Sheet from '../components/Sheet.svelte';
  import { app } from '../state/app.ts';
  import { keymap } from './keymap.svelte.ts';
  import { listActions } from './listing.ts';
function $$render() {


  let filter = $state('');
  let field = $state<HTMLInputElement | HTMLTextAreaElement>();
  $effect(() => field?.focus());

  const groups = $derived(listActions(keymap, filter));
  const starred = $derived(groups.some(({ actions }) => actions.some((action) => action.tarvikSpecific)));
;
async () => {


 { const $$_teehS0C = __sveltets_2_ensureComponent(Sheet); const $$_teehS0 = new $$_teehS0C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"title":`Keyboard Shortcuts`,"label":`shortcuts`,"onClose":() => (app.keymapHelpOpen = false),actions:() => { async ()/*Ωignore_positionΩ*/ => {
     { svelteHTML.createElement("div", { "class":`filter-box`,});
       { const $$_dleiF1C = __sveltets_2_ensureComponent(Field); const $$_dleiF1 = new $$_dleiF1C({ target: __sveltets_2_any(), props: {             "size":`small`,"icon":`search`,"placeholder":`Filter`,"aria-label":`Filter`,value:filter,element:field,}});/*Ωignore_startΩ*/() => filter = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF1.$$bindings = 'value';/*Ωignore_startΩ*/() => field = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF1.$$bindings = 'element';}
     }
  };return __sveltets_2_any(0)},}});/*Ωignore_startΩ*/const {actions} = $$_teehS0.$$prop_def;/*Ωignore_endΩ*/
  

  if(groups.length === 0){ { const $$_ytpmE1C = __sveltets_2_ensureComponent(Empty); new $$_ytpmE1C({ target: __sveltets_2_any(), props: {  "title":`No results`,}});}}
   { svelteHTML.createElement("div", { "class":`list`,});
     { svelteHTML.createElement("div", { "class":`groups`,});
         for(let { category, actions } of __sveltets_2_ensureArray(groups)){category;
         { svelteHTML.createElement("section", {});
           { svelteHTML.createElement("h3", {});category; }
             for(let action of __sveltets_2_ensureArray(actions)){action.id;
            const label = $derived(keymap.label(action));
             { svelteHTML.createElement("div", { "class":`shortcut`,});
               { svelteHTML.createElement("p", {});
                 { svelteHTML.createElement("span", { "class":`title`,});action.title;action.tarvikSpecific ? ' *' : ''; }
                if(label){ { svelteHTML.createElement("kbd", {});label; }}else{ { svelteHTML.createElement("span", { "class":`note`,});action.note ?? '·'; }}
               }
              if(label && action.note){ { svelteHTML.createElement("p", { "class":`note`,});action.note; }}
             }
          }
         }
      }
     }
   }
  if(starred){ { svelteHTML.createElement("footer", {});       }}
 Sheet}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const KeymapHelp__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type KeymapHelp__SvelteComponent_ = ReturnType<typeof KeymapHelp__SvelteComponent_>;
/*Ωignore_endΩ*/export default KeymapHelp__SvelteComponent_;