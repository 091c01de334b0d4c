///<reference types="svelte" />
;
  import { onMount, tick, untrack } from 'svelte';
  import Loading from '../components/Loading.svelte';
  import Splitter from '../components/Splitter.svelte';
  import VirtualList from '../components/VirtualList.svelte';
  import { app } from '../state/app.ts';
  import { FindTyping } from './find-typing.ts';
  import FindQuery from './FindQuery.svelte';
  import FoundText from './FoundText.svelte';
  import { findSummary } from './results.ts';
  import SearchDialog from './SearchDialog.svelte';
function $$render() {


  const ROW = 26;

  const typing = new FindTyping();
  let query: FindQuery;
  let list = $state<VirtualList<(typeof app.findRows)[number]>>();
  let view = $state(0);

  let previewing = $state(false);
  let preview = $state<{ settle(): Promise<boolean> }>();
  /** Of the list while the preview stands under it, and of the preview. */
  let listHeight = $state(8 * ROW);
  let previewHeight = $state(0);
  const chosen = $derived(app.findRows[app.findSelected]);

  /** An edit that cannot be written keeps the preview where it is; only closing the popup gives it up. */
  const leavePreview = async () => (await preview?.settle()) ?? true;

  const summary = $derived(findSummary(app.findQuery, app.find.result, app.findSearching));
  const failed = $derived(Boolean(app.find.result?.error));

  onMount(() => {
    tarvik.warmSearch();
    return () => typing.end();
  });
  $effect(() => {
    void app.findPopupFocus;
    query.focus();
  });
  $effect(() => {
    void app.find.resultKey;
    list?.scrollTo(0);
    untrack(() => void leavePreview().then((left) => (previewing &&= !left)));
  });

  function close() {
    app.findPopupOpen = false;
  }

  function select(index: number) {
    const last = app.findRows.length - 1;
    if (last < 0) return;
    app.findSelected = Math.max(0, Math.min(index, last));
    list?.reveal(app.findSelected);
  }

  async function openSelected() {
    const row = chosen;
    if (!row || !(await leavePreview())) return;
    close();
    await tick();
    await app.openMatch(row.file, row.match);
  }

  async function enter() {
    if ((await typing.settled()) && app.findPopupOpen) await openSelected();
  }

  async function moveToPanel() {
    if (typing.pending) void typing.search();
    if (await leavePreview()) app.openFindWindow();
  }

  function onDialogKey(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.defaultPrevented || !(event.metaKey || event.ctrlKey)) return;
    event.preventDefault();
    void moveToPanel();
  }

  /** Before the preview, which has uses of its own for Escape; it keeps the one that closes its suggestions. */
  function onkeydowncapture(event: KeyboardEvent) {
    if (event.key !== 'Escape' || event.isComposing || app.paletteOpen) return;
    const inEditor = event.target instanceof Element && event.target.closest('.monaco-editor');
    if (inEditor && document.querySelector('dialog .suggest-widget.visible')) return;
    event.preventDefault();
    event.stopPropagation();
    close();
  }

  function onkeydown(event: KeyboardEvent) {
    if (event.isComposing || event.defaultPrevented) return;
    const page = Math.max(1, Math.floor(view / ROW) - 1);
    const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page };
    const step = steps[event.key];
    if (step) select(app.findSelected + step);
    else if (event.key !== 'Enter' || event.metaKey || event.ctrlKey) return;
    else void enter();
    event.preventDefault();
  }
;
async () => {


 { svelteHTML.createElement("svelte:window", { onkeydowncapture,});}

 { const $$_golaiDhcraeS0C = __sveltets_2_ensureComponent(SearchDialog); new $$_golaiDhcraeS0C({ target: __sveltets_2_any(), props: {       children:() => { return __sveltets_2_any(0); },"label":`Find in Files`,"full":app.findQuery !== '',"onkeydown":onDialogKey,"onClose":close,}});
   { svelteHTML.createElement("header", {});
     { svelteHTML.createElement("h2", {});   }
     { svelteHTML.createElement("span", { "class":['summary', { failed }],});summary; }
   }
   { const $$_yreuQdniF1C = __sveltets_2_ensureComponent(FindQuery); const $$_yreuQdniF1 = new $$_yreuQdniF1C({ target: __sveltets_2_any(), props: {      typing,"size":`dialog`,onkeydown,}});query = $$_yreuQdniF1;}
  if(app.findQuery){
     { svelteHTML.createElement("div", {  "class":['card', { previewing }],});__sveltets_2_ensureType(String, Number, `${listHeight} `);
       { const $$_tsiLlautriV2C = __sveltets_2_ensureComponent(VirtualList); const $$_tsiLlautriV2 = new $$_tsiLlautriV2C({ target: __sveltets_2_any(), props: {               view,"rows":app.findRows,"rowHeight":ROW,"class":['results', { behind: app.findStale && app.findSearching }],"role":`listbox`,"aria-label":`Matches`,"aria-busy":app.findStale || app.find.busy,row:({ file, match }, index) => { async ()/*Ωignore_positionΩ*/ => {
           { svelteHTML.createElement("div", {             "class":['row', 'list-row', { selected: index === app.findSelected }],"role":`option`,"tabindex":-1,"aria-selected":index === app.findSelected,"onmousedown":(event) => {
              event.preventDefault();
              select(index);
              previewing = true;
            },"ondblclick":openSelected,});
             { const $$_txeTdnuoF1C = __sveltets_2_ensureComponent(FoundText); new $$_txeTdnuoF1C({ target: __sveltets_2_any(), props: {   match,"current":index === app.findSelected,}});}
             { svelteHTML.createElement("span", { "class":`place`,});file.name; match.line; }
           }
        };return __sveltets_2_any(0)},}});list = $$_tsiLlautriV2;/*Ωignore_startΩ*/() => view = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_tsiLlautriV2.$$bindings = 'view';/*Ωignore_startΩ*/const {row} = $$_tsiLlautriV2.$$prop_def;/*Ωignore_endΩ*/
        
       VirtualList}
      if(!app.workspace){
         { svelteHTML.createElement("p", { "class":`nothing`,});   }
      } else if (app.findRows.length === 0 && summary && !failed){
         { svelteHTML.createElement("p", { "class":`nothing`,});summary; }
      }
     }
    if(previewing){
       { const $$_rettilpS1C = __sveltets_2_ensureComponent(Splitter); new $$_rettilpS1C({ target: __sveltets_2_any(), props: {               "axis":`y`,"size":listHeight,"min":3 * ROW,"max":listHeight + previewHeight - 96,"label":`Resize the preview`,"onresize":(height) => (listHeight = height),"onreset":() => (listHeight = 8 * ROW),}});}
       { const $$_div1 = svelteHTML.createElement("div", {  "class":`below`,});previewHeight= $$_div1.clientHeight;
           { 
           { const $$_gnidaoL2C = __sveltets_2_ensureComponent(Loading); new $$_gnidaoL2C({ target: __sveltets_2_any(), props: {  "text":`Opening the editor`,}});}
        const $$_value = await (import('./FindPreview.svelte'));{ const { default: FindPreview } = $$_value; 
           { const $$_weiverPdniF2C = __sveltets_2_ensureComponent(FindPreview); const $$_weiverPdniF2 = new $$_weiverPdniF2C({ target: __sveltets_2_any(), props: {      "file":chosen?.file,"match":chosen?.match,}});preview = $$_weiverPdniF2;}
        }}
       }
    }
  }
 SearchDialog}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const FindPopup__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type FindPopup__SvelteComponent_ = ReturnType<typeof FindPopup__SvelteComponent_>;
/*Ωignore_endΩ*/export default FindPopup__SvelteComponent_;