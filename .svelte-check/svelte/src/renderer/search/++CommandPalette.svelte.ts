///<reference types="svelte" />
;
  import { tick, untrack } from 'svelte';
  import type { FileMatch } from '../../shared/files.ts';
  import Field from '../components/Field.svelte';
  import { goToLine, lineTargetState } from '../editor/editor-commands.ts';
  import FileMark from '../files/FileMark.svelte';
  import { app } from '../state/app.ts';
  import type { PaletteScope } from '../state/search.svelte.ts';
  import { actionItems, foundItems, highlight, placeItems, recentItems, SHOWN, type PaletteItem } from './palette.ts';
  import SearchDialog from './SearchDialog.svelte';
function $$render() {


  const PLACEHOLDERS: Record<PaletteScope, string> = {
    file: 'Search files by name',
    action: 'Find action',
    recent: 'Recent files',
    line: 'Line or line:column',
  };

  let query = $state('');
  let field = $state<HTMLInputElement | HTMLTextAreaElement>();
  let matches = $state.raw<FileMatch[]>([]);
  /** What `matches` answers; until it is what the field asks, an answer is on its way. */
  let answered = $state('');
  /** Enter was pressed before the answer came. */
  let chooseFirst = false;

  const scope = $derived(app.paletteScope);
  /** Where the caret stands in the editor that asked. */
  const place = $derived(scope === 'line' ? lineTargetState() : null);
  const asked = $derived(query.trim());
  const pending = $derived(scope === 'file' && answered !== asked);
  // The recent files stay until the first answer, so that the list does not vanish under the first letter.
  const recent = $derived(scope === 'recent' || (scope === 'file' && answered === ''));
  const items = $derived.by((): PaletteItem[] => {
    if (scope === 'action') return actionItems(query);
    if (scope === 'line') return placeItems(query, place);
    if (recent) return recentItems(scope === 'recent' ? query : '');
    return foundItems(matches);
  });
  // A new list begins with its first row, and goes past what cannot be chosen yet.
  let selected = $derived(
    Math.max(
      0,
      items.findIndex(({ run }) => run),
    ),
  );

  const heading = $derived.by(() => {
    if (scope === 'action') return 'Actions';
    if (scope === 'line') return 'Go to line';
    if (recent) return 'Recent files';
    return `Files ${items.length < SHOWN ? items.length : `${SHOWN}+`}`;
  });
  const nothing = $derived.by(() => {
    if (scope === 'line') {
      return place ? `Line ${place.line}, column ${place.column} of ${place.lineCount} lines.` : 'Type a line number.';
    }
    if (scope === 'file' && !app.workspace) return 'No folder open';
    return !asked || pending ? '' : 'No results';
  });

  $effect(() => {
    void app.paletteFocus;
    field?.focus();
    field?.select();
  });
  $effect(() => {
    if (untrack(() => scope) === 'file') tarvik.warmSearch();
  });

  $effect(() => {
    const wanted = asked;
    chooseFirst = false;
    if (scope !== 'file' || !wanted || !app.workspace) {
      matches = [];
      answered = wanted;
      return;
    }
    let latest = true;
    void tarvik
      .searchFiles(wanted, SHOWN)
      .catch(() => [])
      .then((found) => {
        if (!latest) return;
        matches = found;
        answered = wanted;
        if (chooseFirst) void choose(items[0]);
      });
    return () => (latest = false);
  });

  async function close() {
    app.paletteOpen = false;
    // What gets the focus now may not have it before this dialog is gone.
    await tick();
  }

  async function leave() {
    await close();
    if (scope === 'line') goToLine();
  }

  async function choose(item: PaletteItem | undefined) {
    if (!item?.run) return;
    await close();
    await item.run();
  }

  const next = (found: number) => (found < 0 ? selected : found);

  function onkeydown(event: KeyboardEvent) {
    if (event.isComposing) return;
    if (event.key === 'ArrowDown') selected = next(items.findIndex(({ run }, at) => run && at > selected));
    else if (event.key === 'ArrowUp') selected = next(items.findLastIndex(({ run }, at) => run && at < selected));
    else if (event.key !== 'Enter') return;
    else if (pending) chooseFirst = true;
    else void choose(items[selected]);
    event.preventDefault();
  }

  const inSight = (chosen: boolean) => (node: HTMLElement) => {
    if (chosen) node.scrollIntoView({ block: 'nearest' });
  };
;
async () => {


 { const $$_golaiDhcraeS0C = __sveltets_2_ensureComponent(SearchDialog); new $$_golaiDhcraeS0C({ target: __sveltets_2_any(), props: {   children:() => { return __sveltets_2_any(0); },"label":PLACEHOLDERS[scope],"onClose":leave,}});
   { svelteHTML.createElement("div", { "class":`query`,});
     { const $$_dleiF2C = __sveltets_2_ensureComponent(Field); const $$_dleiF2 = new $$_dleiF2C({ target: __sveltets_2_any(), props: {                    "icon":`search`,"size":`dialog`,"role":`combobox`,"aria-expanded":`true`,"aria-controls":`palette-results`,"aria-activedescendant":items.length > 0 ? `palette-${selected}` : undefined,"placeholder":PLACEHOLDERS[scope],value:query,element:field,onkeydown,}});/*Ωignore_startΩ*/() => query = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF2.$$bindings = 'value';/*Ωignore_startΩ*/() => field = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF2.$$bindings = 'element';}
   }
  if(items.length > 0 || nothing){
     { svelteHTML.createElement("div", { "class":`card`,});
      if(items.length > 0){ { svelteHTML.createElement("h2", {});heading; }}
       { svelteHTML.createElement("div", {     "id":`palette-results`,"role":`listbox`,"aria-label":heading,});
            for(let item of __sveltets_2_ensureArray(items)){let index = 1;item.id;
           { svelteHTML.createElement("button", {                    "type":`button`,"id":`palette-${index}`,"class":['result', 'list-row', { selected: index === selected }],"role":`option`,"aria-selected":index === selected,"tabindex":-1,"disabled":!item.run,"onpointermove":() => (selected = index),"onclick":() => choose(item),[Symbol("@attach")]:inSight(index === selected),});
            if(item.file){ { const $$_kraMeliF4C = __sveltets_2_ensureComponent(FileMark); new $$_kraMeliF4C({ target: __sveltets_2_any(), props: {  "name":item.label,}});}}
             { svelteHTML.createElement("span", { "class":`label`,});
                  for(let { text, marked } of __sveltets_2_ensureArray((highlight(item.label, query)))){let at = 1;at;
                if(marked){ { svelteHTML.createElement("mark", {});text; }}else{text;}
              }
             }
            if(item.detail){ { svelteHTML.createElement("span", { "class":`detail`,}); { svelteHTML.createElement("bdi", {});item.detail; } }}
            if(item.trailing){ { svelteHTML.createElement("kbd", {});item.trailing; }}
           }
        }
       }
      if(items.length === 0){ { svelteHTML.createElement("p", { "class":`nothing`,});nothing; }}
     }
  }
 SearchDialog}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const CommandPalette__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type CommandPalette__SvelteComponent_ = ReturnType<typeof CommandPalette__SvelteComponent_>;
/*Ωignore_endΩ*/export default CommandPalette__SvelteComponent_;