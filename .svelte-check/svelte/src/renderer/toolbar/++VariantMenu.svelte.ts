///<reference types="svelte" />
;
  import type { VariantInfo } from '../../shared/devices.ts';
  import Field from '../components/Field.svelte';
  import MenuItem from '../components/MenuItem.svelte';
  import Popup from '../components/Popup.svelte';
  import VirtualList from '../components/VirtualList.svelte';
  import WidgetButton from '../components/WidgetButton.svelte';
  import { app } from '../state/app.ts';
  import { variantDetail, variantGroups, variantLabel } from '../state/variant-uses.ts';
function $$render() {
 const line/*Ωignore_positionΩ*/ = (line: Line)/*Ωignore_startΩ*/: ReturnType<import('svelte').Snippet>/*Ωignore_endΩ*/ => { async ()/*Ωignore_positionΩ*/ => {
  if(typeof line === 'string'){
     { svelteHTML.createElement("h3", { "class":`cut`,});line; }
  }else{
     { const $$_metIuneM0C = __sveltets_2_ensureComponent(MenuItem); new $$_metIuneM0C({ target: __sveltets_2_any(), props: {           "class":['row', (byKeys || query) && rows[pointed] === line && 'active'],"label":line.name,"hint":hintOf(line),"checked":line === chosen,"onclick":() => pick(line.id),}});}
  }
};return __sveltets_2_any(0)};

  /** A variant, or the name of the group that follows. */
  type Line = VariantInfo | string;
  const LINE = 28;
  /** More lines than this are scrolled. */
  const SHOWN = 14;

  let open = $state(false);
  let query = $state('');
  let pointed = $state(0);
  /** Nothing is pointed at until somebody types or takes the arrow keys. */
  let byKeys = $state(false);
  let field = $state<HTMLInputElement>();
  let list = $state<VirtualList<Line>>();

  const chosen = $derived(app.selectedVariant);
  const groups = $derived(variantGroups(app.variants, app.variantUses, query));
  const rows = $derived(groups.flatMap((group) => group.variants));
  const lines = $derived<Line[]>(
    groups.length > 1 ? groups.flatMap(({ title, variants }) => [title, ...variants]) : rows,
  );

  $effect(() => field?.focus());

  /** What its name says already is not said again. */
  function hintOf(variant: VariantInfo) {
    const detail = variantDetail(variant);
    return detail === variant.name ? undefined : detail;
  }

  /** Another question starts at its first answer. */
  function ask(text: string) {
    query = text;
    pointed = 0;
  }

  function toggle() {
    open = !open;
    byKeys = false;
    ask('');
  }

  function pick(id: string) {
    open = false;
    app.noteVariantUse(id);
    app.selectVariant(id);
  }

  function onkeydown(event: KeyboardEvent) {
    if (event.isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) point(step);
    else if (event.key === 'Enter') rows.slice(pointed, pointed + 1).forEach(({ id }) => pick(id));
    else if (event.key === 'Escape' && query) ask('');
    else return;
    event.preventDefault();
  }

  function point(step: number) {
    byKeys = true;
    if (rows.length === 0) return;
    pointed = (pointed + step + rows.length) % rows.length;
    list?.reveal(lines.indexOf(rows[pointed]!));
  }
;
async () => {




if(app.variants.length > 0){
   { svelteHTML.createElement("div", { "class":`variant-menu`,});
     { const $$_nottuBtegdiW1C = __sveltets_2_ensureComponent(WidgetButton); new $$_nottuBtegdiW1C({ target: __sveltets_2_any(), props: {        children:() => { return __sveltets_2_any(0); },open,"modest":true,"chevron":true,"title":chosen ? `Builds produce ${variantLabel(chosen)}` : 'No build variant chosen',"onclick":toggle,}});
       { svelteHTML.createElement("span", { "class":`widget-label cut`,});chosen ? variantLabel(chosen) : 'Variant'; }
     WidgetButton}
    if(open){
       { const $$_pupoP1C = __sveltets_2_ensureComponent(Popup); new $$_pupoP1C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"align":`end`,"class":`menu popup variants`,"onClose":() => (open = false),}});
         { svelteHTML.createElement("div", { "class":`query`,});
           { const $$_dleiF3C = __sveltets_2_ensureComponent(Field); const $$_dleiF3 = new $$_dleiF3C({ target: __sveltets_2_any(), props: {              "icon":`search`,"placeholder":`Search variants`,"aria-label":`Search variants`,value:query,element:field,"oninput":() => ask(query),onkeydown,}});/*Ωignore_startΩ*/() => query = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF3.$$bindings = 'value';/*Ωignore_startΩ*/() => field = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF3.$$bindings = 'element';}
         }
        if(lines.length > 0){
           { svelteHTML.createElement("div", {  "class":`list`,});__sveltets_2_ensureType(String, Number, `${Math.min(lines.length, SHOWN) * LINE} `);
             { const $$_tsiLlautriV3C = __sveltets_2_ensureComponent(VirtualList); const $$_tsiLlautriV3 = new $$_tsiLlautriV3C({ target: __sveltets_2_any(), props: {        "rows":lines,"rowHeight":LINE,"row":line,}});list = $$_tsiLlautriV3;}
           }
        }else{
           { svelteHTML.createElement("p", {});   }
        }
         { svelteHTML.createElement("hr", {});}
         { const $$_metIuneM2C = __sveltets_2_ensureComponent(MenuItem); new $$_metIuneM2C({ target: __sveltets_2_any(), props: {       "class":`row`,"label":app.variantsLoading ? 'Reading…' : 'Reread build files',"onclick":() => app.refreshVariants(),}});}
       Popup}
    }
   }
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const VariantMenu__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type VariantMenu__SvelteComponent_ = ReturnType<typeof VariantMenu__SvelteComponent_>;
/*Ωignore_endΩ*/export default VariantMenu__SvelteComponent_;