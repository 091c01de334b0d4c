///<reference types="svelte" />
;
  const PAGES = [
    { id: 'appearance', title: 'Appearance' },
    { id: 'editor', title: 'Editor' },
    { id: 'keymap', title: 'Keymap' },
    { id: 'tools', title: 'Tools' },
    { id: 'agents', title: 'Agents' },
    { id: 'about', title: 'About' },
  ] as const;
;;

  import IconButton from '../components/IconButton.svelte';
  import Modal from '../components/Modal.svelte';
  import KeymapHead from '../keymap/KeymapHead.svelte';
  import KeymapPage from '../keymap/KeymapPage.svelte';
  import { app } from '../state/app.ts';
  import AboutPage from './AboutPage.svelte';
  import AgentsPage from './AgentsPage.svelte';
  import AppearancePage from './AppearancePage.svelte';
  import EditorPage from './EditorPage.svelte';
  import ToolsPage from './ToolsPage.svelte';
function $$render() {


  let filter = $state('');

  const page = $derived(PAGES.find(({ id }) => id === app.settingsPage) ?? PAGES[1]);
  const onClose = () => (app.settingsOpen = false);
;
async () => {




 { const $$_ladoM0C = __sveltets_2_ensureComponent(Modal); new $$_ladoM0C({ target: __sveltets_2_any(), props: {children:() => { return __sveltets_2_any(0); },onClose,}});
   { svelteHTML.createElement("div", {       "class":`sheet settings glass-sheet glass`,"role":`dialog`,"aria-modal":`true`,"aria-label":`Settings`,});
     { svelteHTML.createElement("nav", { "aria-label":`Settings`,});
       { svelteHTML.createElement("h2", {});  }
         for(let { id, title } of __sveltets_2_ensureArray(PAGES)){id;
        
         { svelteHTML.createElement("button", {           "type":`button`,"class":['page', { on: id === page.id }],"autofocus":id === page.id,"aria-current":id === page.id ? 'page' : undefined,"onclick":() => (app.settingsPage = id),});
          title;
         }
      }
     }
     { svelteHTML.createElement("section", {});
       { svelteHTML.createElement("header", {});
         { svelteHTML.createElement("h1", { "class":`cut`,});page.title; }
        if(page.id === 'keymap'){  { const $$_daeHpamyeK4C = __sveltets_2_ensureComponent(KeymapHead); const $$_daeHpamyeK4 = new $$_daeHpamyeK4C({ target: __sveltets_2_any(), props: { filter,}});/*Ωignore_startΩ*/() => filter = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_daeHpamyeK4.$$bindings = 'filter';}}
         { const $$_nottuBnocI4C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI4C({ target: __sveltets_2_any(), props: {             "icon":`close`,"iconSize":15,"label":`Close`,"aria-label":`Close settings`,"class":`dismiss`,"onclick":onClose,}});}
       }
      page.id; {
         { svelteHTML.createElement("div", { "class":`page-content`,});
          if(page.id === 'appearance'){
             { const $$_egaPecnaraeppA4C = __sveltets_2_ensureComponent(AppearancePage); new $$_egaPecnaraeppA4C({ target: __sveltets_2_any(), props: {}});}
          } else if (page.id === 'editor'){
             { const $$_egaProtidE4C = __sveltets_2_ensureComponent(EditorPage); new $$_egaProtidE4C({ target: __sveltets_2_any(), props: {}});}
          } else if (page.id === 'keymap'){
             { const $$_egaPpamyeK4C = __sveltets_2_ensureComponent(KeymapPage); new $$_egaPpamyeK4C({ target: __sveltets_2_any(), props: { filter,}});}
          } else if (page.id === 'tools'){
             { const $$_egaPslooT4C = __sveltets_2_ensureComponent(ToolsPage); new $$_egaPslooT4C({ target: __sveltets_2_any(), props: {}});}
          } else if (page.id === 'agents'){
             { const $$_egaPstnegA4C = __sveltets_2_ensureComponent(AgentsPage); new $$_egaPstnegA4C({ target: __sveltets_2_any(), props: {}});}
          }else{
             { const $$_egaPtuobA4C = __sveltets_2_ensureComponent(AboutPage); new $$_egaPtuobA4C({ target: __sveltets_2_any(), props: {}});}
          }
         }
      }
     }
   }
 Modal}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Settings__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Settings__SvelteComponent_ = ReturnType<typeof Settings__SvelteComponent_>;
/*Ωignore_endΩ*/export default Settings__SvelteComponent_;