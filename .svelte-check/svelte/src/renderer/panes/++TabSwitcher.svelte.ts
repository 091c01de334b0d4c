///<reference types="svelte" />
;
  import Icon from '../components/Icon.svelte';
  import { showOnTop } from '../components/layers.ts';
  import FileMark from '../files/FileMark.svelte';
  import { folderOf } from '../files/paths.ts';
  import { app } from '../state/app.ts';
  import type { PaneItem } from '../state/layout-tree.ts';
function $$render() {


  const picked = $derived(app.switcher?.index ?? 0);

  function where({ id }: PaneItem): string {
    const path = app.tabs.find((tab) => tab.id === id)?.path;
    return path ? folderOf(app.relative(path)) : '';
  }

  const keys: Record<string, (event: KeyboardEvent) => void> = {
    Tab: (event) => app.moveSwitcher(event.shiftKey ? -1 : 1),
    ArrowDown: () => app.moveSwitcher(1),
    ArrowUp: () => app.moveSwitcher(-1),
    Enter: () => app.commitSwitcher(),
    Escape: () => app.closeSwitcher(),
  };

  function take(event: KeyboardEvent, act: (event: KeyboardEvent) => void) {
    event.preventDefault();
    event.stopPropagation();
    act(event);
  }

  function onkeydowncapture(event: KeyboardEvent) {
    const act = keys[event.key];
    if (app.switcher && act && !event.defaultPrevented) take(event, act);
  }

  function onkeyupcapture(event: KeyboardEvent) {
    if (app.switcher && event.key === 'Control') take(event, () => app.commitSwitcher());
  }

  const inSight = (selected: boolean) => (node: HTMLElement) => {
    if (selected) node.scrollIntoView({ block: 'nearest' });
  };
;
async () => {


 { svelteHTML.createElement("svelte:window", {    onkeydowncapture,onkeyupcapture,"onblur":() => app.closeSwitcher(),});}

if(app.switcher){
  
   { svelteHTML.createElement("div", {          "class":`scrim`,"role":`presentation`,"popover":`manual`,"onclick":(event) => event.target === event.currentTarget && app.closeSwitcher(),[Symbol("@attach")]:showOnTop,});
     { svelteHTML.createElement("div", {     "class":`switcher glass`,"role":`dialog`,"aria-label":`Switcher`,});
       { svelteHTML.createElement("h2", {});  }
       { svelteHTML.createElement("div", {     "class":`rows`,"role":`listbox`,"aria-label":`Recent tabs`,});
            for(let { item } of __sveltets_2_ensureArray(app.switcher.entries)){let index = 1;item.id;
          const label = $derived(app.itemLabel(item));
           { svelteHTML.createElement("button", {                "type":`button`,"class":['row', 'list-row', { picked: index === picked, selected: index === picked }],"role":`option`,"aria-selected":index === picked,"tabindex":-1,"onpointermove":() => app.moveSwitcher(index - picked),"onclick":() => app.commitSwitcher(index),[Symbol("@attach")]:inSight(index === picked),});
            if(item.kind === 'terminal'){ { const $$_nocI4C = __sveltets_2_ensureComponent(Icon); new $$_nocI4C({ target: __sveltets_2_any(), props: {    "name":`terminal`,"size":16,}});}}else{ { const $$_kraMeliF4C = __sveltets_2_ensureComponent(FileMark); new $$_kraMeliF4C({ target: __sveltets_2_any(), props: {  "name":label,}});}}
             { svelteHTML.createElement("span", { "class":`name`,});label; }
             { svelteHTML.createElement("span", { "class":`where cut`,});where(item); }
           }
        }
       }
     }
   }
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const TabSwitcher__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type TabSwitcher__SvelteComponent_ = ReturnType<typeof TabSwitcher__SvelteComponent_>;
/*Ωignore_endΩ*/export default TabSwitcher__SvelteComponent_;