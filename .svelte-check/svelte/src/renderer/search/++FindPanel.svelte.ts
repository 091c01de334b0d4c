///<reference types="svelte" />
;
  import Icon from '../components/Icon.svelte';
  import VirtualList from '../components/VirtualList.svelte';
  import FileIcon from '../files/FileIcon.svelte';
  import { app } from '../state/app.ts';
  import { FindTyping } from './find-typing.ts';
  import FindQuery from './FindQuery.svelte';
  import FoundText from './FoundText.svelte';
  import { findSummary, listRows, type ListRow } from './results.ts';
function $$render() {


  const ROW = 24;

  const typing = new FindTyping();
  let query: FindQuery;
  let list: VirtualList<ListRow>;

  const summary = $derived(findSummary(app.findQuery, app.find.result, app.findSearching));
  const listed = $derived(listRows(app.find.result?.results ?? [], app.findCollapsed));

  $effect(() => {
    void app.findFocus;
    query.focus();
  });
  $effect(() => {
    void app.find.resultKey;
    list.scrollTo(0);
  });
  $effect(() => () => typing.end());

  function step(by: number) {
    const count = app.findRows.length;
    if (count === 0) return;
    app.findSelected = (app.findSelected + by + count) % count;
    list.reveal(listed.rowOf[app.findSelected]!);
  }

  async function enter() {
    if (!(await typing.settled())) return;
    const row = app.findRows[app.findSelected];
    if (row) await app.openMatch(row.file, row.match);
  }

  function onkeydown(event: KeyboardEvent) {
    if (event.isComposing) return;
    if (event.key === 'ArrowDown') step(1);
    else if (event.key === 'ArrowUp') step(-1);
    else if (event.key === 'Enter') void enter();
    else return;
    event.preventDefault();
  }
;
async () => {


 { svelteHTML.createElement("div", { "class":`find`,});
   { const $$_yreuQdniF1C = __sveltets_2_ensureComponent(FindQuery); const $$_yreuQdniF1 = new $$_yreuQdniF1C({ target: __sveltets_2_any(), props: {    typing,onkeydown,}});query = $$_yreuQdniF1;}
   { svelteHTML.createElement("p", { "class":['summary', { failed: app.find.result?.error }],});summary; }
   { const $$_tsiLlautriV1C = __sveltets_2_ensureComponent(VirtualList); const $$_tsiLlautriV1 = new $$_tsiLlautriV1C({ target: __sveltets_2_any(), props: {          "rows":listed.rows,"rowHeight":ROW,"class":['results', { behind: app.findStale && app.findSearching }],"aria-busy":app.findStale || app.find.busy,row:({ file, match, index }) => { async ()/*Ωignore_positionΩ*/ => {
      if(match){
        const selected = $derived(index === app.findSelected);
         { svelteHTML.createElement("button", {     "type":`button`,"class":['match', 'list-row', { selected }],"onclick":() => app.openMatch(file, match),});
           { svelteHTML.createElement("span", { "class":`line`,});match.line; }
           { const $$_txeTdnuoF1C = __sveltets_2_ensureComponent(FoundText); new $$_txeTdnuoF1C({ target: __sveltets_2_any(), props: {   match,"current":selected,}});}
         }
      }else{
        const folded = $derived(Boolean(app.findCollapsed[file.relative]));
         { svelteHTML.createElement("button", {         "type":`button`,"class":`file list-row`,"aria-expanded":!folded,"onclick":() => app.toggleFindFile(file.relative),});
           { svelteHTML.createElement("span", { "class":['twisty', { folded }],}); { const $$_nocI2C = __sveltets_2_ensureComponent(Icon); new $$_nocI2C({ target: __sveltets_2_any(), props: {    "name":`chevron-down`,"size":14,}});} }
           { const $$_nocIeliF1C = __sveltets_2_ensureComponent(FileIcon); new $$_nocIeliF1C({ target: __sveltets_2_any(), props: {  "name":file.name,}});}
           { svelteHTML.createElement("span", { "class":`fname`,});file.name; }
           { svelteHTML.createElement("span", { "class":`path cut`,});file.relative; }
           { svelteHTML.createElement("span", { "class":`count`,});file.matches.length; }
         }
      }
    };return __sveltets_2_any(0)},}});list = $$_tsiLlautriV1;/*Ωignore_startΩ*/const {row} = $$_tsiLlautriV1.$$prop_def;/*Ωignore_endΩ*/
    
   VirtualList}
 }


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const FindPanel__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type FindPanel__SvelteComponent_ = ReturnType<typeof FindPanel__SvelteComponent_>;
/*Ωignore_endΩ*/export default FindPanel__SvelteComponent_;