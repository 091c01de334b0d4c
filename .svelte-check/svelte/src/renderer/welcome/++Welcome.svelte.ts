///<reference types="svelte" />
;
  import Button from '../components/Button.svelte';
  import IconButton from '../components/IconButton.svelte';
  import { app } from '../state/app.ts';
  import { workspaceName } from '../state/workspaces-list.ts';
  import { initials, shortPath } from './folder-names.ts';
  import Logo from './Logo.svelte';
function $$render() {


  const folders = $derived([...new Set([...app.favouriteFolders, ...app.recentFolders])]);
;
async () => {


 { svelteHTML.createElement("div", { "class":`welcome`,});
   { svelteHTML.createElement("div", { "class":`middle`,});
     { const $$_ogoL2C = __sveltets_2_ensureComponent(Logo); new $$_ogoL2C({ target: __sveltets_2_any(), props: {}});}
    if(folders.length > 0){
       { svelteHTML.createElement("ul", {});
           for(let folder of __sveltets_2_ensureArray(folders)){folder;
          const starred = $derived(app.favouriteFolders.includes(folder));
           { svelteHTML.createElement("li", { "class":`one-ring`,});
             { svelteHTML.createElement("button", {       "type":`button`,"class":`project-row`,"title":folder,"onclick":() => app.openFolder(folder),});
               { svelteHTML.createElement("span", { "class":`tile`,});initials(folder); }
               { svelteHTML.createElement("span", { "class":`words`,});
                 { svelteHTML.createElement("span", { "class":`name cut`,});workspaceName(folder); }
                 { svelteHTML.createElement("span", { "class":`path cut`,});shortPath(folder); }
               }
             }
             { const $$_nottuBnocI4C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI4C({ target: __sveltets_2_any(), props: {             "icon":`star`,"iconSize":14,"label":starred ? 'Remove from favourites' : 'Add to favourites',"aria-pressed":starred,"class":`star`,"onclick":() => app.toggleFavourite(folder),}});}
             { const $$_nottuBnocI4C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI4C({ target: __sveltets_2_any(), props: {           "icon":`close`,"iconSize":12,"label":`Remove this project from Tarvik. The folder is left alone.`,"aria-label":`Remove ${workspaceName(folder)} from Tarvik`,"onclick":() => app.forgetWorkspace(folder),}});}
           }
        }
       }
    }
     { const $$_nottuB2C = __sveltets_2_ensureComponent(Button); new $$_nottuB2C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"primary":true,"size":`dialog`,"icon":`folder`,"onclick":() => app.openFolderDialog(),}});  Button}
   }
 }


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Welcome__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Welcome__SvelteComponent_ = ReturnType<typeof Welcome__SvelteComponent_>;
/*Ωignore_endΩ*/export default Welcome__SvelteComponent_;