///<reference types="svelte" />
;
  import IconButton from '../components/IconButton.svelte';
  import type { IconName } from '../components/icons.ts';
  import MenuItem from '../components/MenuItem.svelte';
  import Popup from '../components/Popup.svelte';
  import { actionShortcut } from '../keymap/keymap.svelte.ts';
  import { app } from '../state/app.ts';
function $$render() {


  const PRESETS = [
    { rows: 1, columns: 1, label: 'Single pane' },
    { rows: 1, columns: 2, label: 'Two columns' },
    { rows: 2, columns: 1, label: 'Two rows' },
    { rows: 1, columns: 3, label: 'Three columns' },
    { rows: 2, columns: 2, label: 'Four panes, 2 by 2' },
    { rows: 3, columns: 1, label: 'Three rows' },
    { rows: 2, columns: 3, label: 'Six panes, 2 by 3' },
    { rows: 3, columns: 3, label: 'Nine panes, 3 by 3' },
    { rows: 4, columns: 4, label: 'Sixteen panes, 4 by 4' },
  ];

  type Row = { icon: IconName; label: string; keys?: Parameters<typeof actionShortcut>[0]; run: () => unknown };
  const ROWS: Row[] = [
    { icon: 'split-right', label: 'Split Right', keys: 'pane.splitRight', run: () => app.splitPane('right') },
    { icon: 'split-down', label: 'Split Down', keys: 'pane.splitDown', run: () => app.splitPane('bottom') },
    { icon: 'terminal', label: 'New Terminal in Pane', run: () => app.newTerminalInPane() },
    { icon: 'close', label: 'Close Pane', keys: 'pane.close', run: () => app.closePane() },
  ];

  let open = $state(false);

  function choose(run: () => unknown) {
    open = false;
    void run();
  }
;
async () => {


 { svelteHTML.createElement("div", { "class":`layout-menu`,});
   { const $$_nottuBnocI1C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI1C({ target: __sveltets_2_any(), props: {             "icon":`grid`,"size":`toolbar`,"label":`Window layout`,"aria-haspopup":`true`,"aria-expanded":open,"onclick":() => (open = !open),}});}
  if(open){
     { const $$_pupoP1C = __sveltets_2_ensureComponent(Popup); new $$_pupoP1C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"align":`end`,"class":`menu popup`,"onClose":() => (open = false),}});
       { svelteHTML.createElement("div", {     "class":`presets`,"role":`group`,"aria-label":`Arrange the panes`,});
           for(let { rows, columns, label } of __sveltets_2_ensureArray(PRESETS)){label;
          const current = $derived(app.matchesGrid(rows, columns));
           { svelteHTML.createElement("button", {             "type":`button`,"class":['choice', { current }],"title":label,"aria-label":label,"aria-pressed":current,"onclick":() => choose(() => app.applyGrid(rows, columns)),});
             { svelteHTML.createElement("span", {  "class":`diagram`,});__sveltets_2_ensureType(String, Number, ` ${rows}   ${columns} `);
                 for(let $$each_item of __sveltets_2_ensureArray({ length: rows * columns })){$$each_item;let cell = 1;cell; { svelteHTML.createElement("span", {}); }}
             }
             { svelteHTML.createElement("span", {  "class":`cover`,"title":"",}); }
           }
        }
       }
       { svelteHTML.createElement("hr", {});}
         for(let { icon, label, keys, run } of __sveltets_2_ensureArray(ROWS)){label;
         { const $$_metIuneM2C = __sveltets_2_ensureComponent(MenuItem); new $$_metIuneM2C({ target: __sveltets_2_any(), props: {         icon,label,"shortcut":keys && actionShortcut(keys),"disabled":label === 'Close Pane' && !app.isSplit,"onclick":() => choose(run),}});}
      }
     Popup}
  }
 }


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const LayoutMenu__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type LayoutMenu__SvelteComponent_ = ReturnType<typeof LayoutMenu__SvelteComponent_>;
/*Ωignore_endΩ*/export default LayoutMenu__SvelteComponent_;