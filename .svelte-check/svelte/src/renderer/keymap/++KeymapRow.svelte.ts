///<reference types="svelte" />
;
  import type { ActionDefinition } from './actions.ts';
  import { chordFromEvent } from './chords.ts';
  import { keymap } from './keymap.svelte.ts';


  interface Props {
    action: ActionDefinition;
    /** Its view takes these keys itself: they cannot be moved. */
    fixed?: boolean;
    clash?: string;
  };function $$render() {



  let { action, fixed = false, clash }: Props = $props();

  let capturing = $state(false);

  const label = $derived(keymap.label(action));
  const rebound = $derived(keymap.rebound(action));

  function onkeydown(event: KeyboardEvent) {
    if (!capturing) return;
    event.preventDefault();
    event.stopPropagation();
    const chord = event.key === 'Escape' ? null : chordFromEvent(event);
    if (chord) keymap.rebind(action, [chord]);
    if (chord || event.key === 'Escape') capturing = false;
  }
;
async () => {


 { svelteHTML.createElement("div", { "class":['row', { clashing: clash }],});
   { svelteHTML.createElement("p", {});
     { svelteHTML.createElement("span", { "class":`title`,});action.title;action.tarvikSpecific ? ' *' : ''; }
    if(fixed){
       { svelteHTML.createElement("span", {   "class":`keys`,"title":`Handled by the ${action.category.toLowerCase()} itself`,});
        label || action.note || '·';
       }
    }else{
      if(label && !capturing){
         { svelteHTML.createElement("button", {       "type":`button`,"class":`tool`,"title":`Remove the shortcut`,"onclick":() => keymap.rebind(action, []),});
          
         }
      }
      if(rebound){
         { svelteHTML.createElement("button", {       "type":`button`,"class":`tool`,"title":`Back to the default`,"onclick":() => keymap.reset(action),});
          
         }
      }
       { svelteHTML.createElement("button", {            "type":`button`,"class":['keys', { capturing, rebound }],"title":rebound ? 'Changed from the default' : 'Click, then press the new shortcut',"onclick":(event) => {
          capturing = true;
          event.currentTarget.focus();
        },"onblur":() => (capturing = false),onkeydown,});
        capturing ? 'Press a shortcut…' : label || 'None';
       }
    }
   }
  if(clash){
     { svelteHTML.createElement("p", { "class":`clash`,});clash; }
  } else if (label && action.note){
     { svelteHTML.createElement("p", { "class":`note`,});action.note; }
  }
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const KeymapRow__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type KeymapRow__SvelteComponent_ = ReturnType<typeof KeymapRow__SvelteComponent_>;
/*Ωignore_endΩ*/export default KeymapRow__SvelteComponent_;