///<reference types="svelte" />
;
  import type { ThemeMode } from '../../shared/theme.ts';
  import Button from '../components/Button.svelte';
  import { moveChoice } from '../components/radio-keys.ts';
  import RadioMark from '../components/RadioMark.svelte';
  import Switch from '../components/Switch.svelte';
  import { app } from '../state/app.ts';
  import { TERM_BORDER_DEFAULT, TERM_TITLE_DEFAULT } from '../state/settings.ts';
  import { readText } from '../state/storage.ts';
  import Setting from './Setting.svelte';
  import SwatchRow from './SwatchRow.svelte';
function $$render() {


  const THEMES: { mode: ThemeMode; title: string; shows: ('light' | 'dark')[] }[] = [
    { mode: 'system', title: 'System', shows: ['light', 'dark'] },
    { mode: 'light', title: 'Light', shows: ['light'] },
    { mode: 'dark', title: 'Dark', shows: ['dark'] },
  ];

  // Only for those who know of it, or wear it already.
  const offered = readText('tarvik.offerTerminalSkin') === 'yes';
  const worn = $derived(app.skin === 'terminal');
  const isDefault = $derived(app.termBorder === TERM_BORDER_DEFAULT && app.termTitle === TERM_TITLE_DEFAULT);
;
async () => {

 { const $$_gnitteS0C = __sveltets_2_ensureComponent(Setting); new $$_gnitteS0C({ target: __sveltets_2_any(), props: { children:() => { return __sveltets_2_any(0); },"title":`Theme`,}});
   { svelteHTML.createElement("div", {     "class":`themes`,"role":`radiogroup`,"aria-label":`Theme`,});
       for(let { mode, title, shows } of __sveltets_2_ensureArray(THEMES)){mode;
      const on = $derived(app.themeMode === mode);
       { svelteHTML.createElement("button", {               "type":`button`,"role":`radio`,"aria-checked":on,"tabindex":on ? 0 : -1,"class":['theme', { on }],"onclick":() => app.setThemeMode(mode),"onkeydown":moveChoice,});
         { svelteHTML.createElement("span", { "class":`preview`,});
             for(let theme of __sveltets_2_ensureArray(shows)){theme;
             { svelteHTML.createElement("span", {   "class":`window`,...__sveltets_2_empty({"data-theme":theme}),});
               { svelteHTML.createElement("span", { "class":`pane`,}); }
               { svelteHTML.createElement("span", { "class":`pane work`,}); { svelteHTML.createElement("span", {}); } { svelteHTML.createElement("span", {}); } { svelteHTML.createElement("span", {}); } }
             }
          }
         }
         { svelteHTML.createElement("span", { "class":`choice`,});
           { const $$_kraMoidaR4C = __sveltets_2_ensureComponent(RadioMark); new $$_kraMoidaR4C({ target: __sveltets_2_any(), props: { on,}});}
           { svelteHTML.createElement("span", { "class":`theme-label`,});title; }
         }
       }
    }
   }
 Setting}

if(offered || worn){
   { const $$_gnitteS0C = __sveltets_2_ensureComponent(Setting); new $$_gnitteS0C({ target: __sveltets_2_any(), props: { children:() => { return __sveltets_2_any(0); },"title":`Sections`,}});
     { svelteHTML.createElement("p", { "class":`line`,}); { const $$_hctiwS2C = __sveltets_2_ensureComponent(Switch); new $$_hctiwS2C({ target: __sveltets_2_any(), props: {      "checked":worn,"label":`Terminal UI`,"onchange":() => app.toggleSkin(),}});}  }
     { svelteHTML.createElement("div", {   "class":['box', { off: !worn }],"aria-hidden":`true`,});
       { svelteHTML.createElement("span", { "class":`box-name`,});  }
      
     }
   Setting}
   { const $$_gnitteS0C = __sveltets_2_ensureComponent(Setting); new $$_gnitteS0C({ target: __sveltets_2_any(), props: { children:() => { return __sveltets_2_any(0); },"title":`Colours`,}});
     { const $$_woRhctawS1C = __sveltets_2_ensureComponent(SwatchRow); new $$_woRhctawS1C({ target: __sveltets_2_any(), props: {      "label":`Border`,"color":app.termBorder,"onpick":(color) => app.setTermBorder(color),}});}
     { const $$_woRhctawS1C = __sveltets_2_ensureComponent(SwatchRow); new $$_woRhctawS1C({ target: __sveltets_2_any(), props: {      "label":`Title`,"color":app.termTitle,"onpick":(color) => app.setTermTitle(color),}});}
     { const $$_nottuB1C = __sveltets_2_ensureComponent(Button); new $$_nottuB1C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"class":`reset-all`,"disabled":isDefault,"onclick":() => app.resetTermColors(),}});  Button}
   Setting}
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const AppearancePage__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type AppearancePage__SvelteComponent_ = ReturnType<typeof AppearancePage__SvelteComponent_>;
/*Ωignore_endΩ*/export default AppearancePage__SvelteComponent_;