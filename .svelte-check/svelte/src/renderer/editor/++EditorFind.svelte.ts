///<reference types="svelte" />
;
  import type { editor } from 'monaco-editor';
  import { tick } from 'svelte';
  import Button from '../components/Button.svelte';
  import Field from '../components/Field.svelte';
  import FindFields, { type SearchDirection } from '../components/FindFields.svelte';
  import IconButton from '../components/IconButton.svelte';
  import { firstFrom, isPattern, type Match, nearestMatch, replacementFor, WORD_SEPARATORS } from './find.ts';
  import { monaco } from './monaco.ts';


  interface Props {
    code: editor.ICodeEditor | undefined;
    readOnly?: boolean;
  };function $$render() {


  const MANY = 10_000;
  const PAUSE_MS = 200;


  let { code, readOnly = false }: Props = $props();

  let open = $state(false);
  let replacing = $state(false);
  let query = $state('');
  let replacement = $state('');
  let options = $state({ caseSensitive: false, wholeWord: false, regex: false });
  let badPattern = $state(false);
  let matches = $state.raw<Match[]>([]);
  let current = $state(-1);
  let fields: FindFields | undefined = $state();
  let painted: editor.IEditorDecorationsCollection | undefined;
  /** Set while the text has changed since it was searched. */
  let searchLater: ReturnType<typeof setTimeout> | undefined;

  const summary = $derived.by(() => {
    if (query === '') return '';
    if (badPattern) return 'Bad pattern';
    return matches.length === 0 ? 'No results' : `${current + 1} of ${matches.length}`;
  });

  $effect(() => {
    if (!open || !code) return;
    const listeners = [
      code.onDidChangeModelContent(followText),
      code.onDidScrollChange(paint),
      code.onDidLayoutChange(paint),
    ];
    return () => {
      clearTimeout(searchLater);
      listeners.forEach((listener) => listener.dispose());
    };
  });

   async function show(withReplace: boolean) {
    const selected = selectedLine();
    if (selected) query = selected;
    open = true;
    replacing = withReplace && !readOnly;
    refresh();
    await tick();
    fields?.focus();
  }

   function dismiss() {
    if (!open) return;
    open = false;
    matches = [];
    current = -1;
    paint();
  }

   function findNext() {
    if (open) step(1);
    else void show(false);
  }

   function findPrevious() {
    if (open) step(-1);
    else void show(false);
  }

  function hide() {
    dismiss();
    code?.focus();
  }

  /** What is selected, when it lies on one line. */
  function selectedLine(): string {
    const selection = code?.getSelection();
    if (!selection || selection.startLineNumber !== selection.endLineNumber) return '';
    return code?.getModel()?.getValueInRange(selection) ?? '';
  }

  /** With very many matches a search takes longer than a keystroke, and waits until typing pauses. */
  function followText() {
    clearTimeout(searchLater);
    searchLater = setTimeout(() => refresh(current), PAUSE_MS);
    if (matches.length < MANY) settle();
  }

  /** Before the matches are used. */
  function settle() {
    if (searchLater !== undefined) refresh(current);
  }

  function refresh(kept = -1) {
    clearTimeout(searchLater);
    searchLater = undefined;
    badPattern = options.regex && !isPattern(query);
    matches = query === '' || badPattern ? [] : search();
    if (kept < 0 || matches.length === 0) current = nearestMatch(matches, code?.getPosition() ?? null);
    else current = Math.min(kept, matches.length - 1);
    paint();
  }

  function search(): Match[] {
    const { caseSensitive, wholeWord, regex } = options;
    const separators = wholeWord ? WORD_SEPARATORS : null;
    // "All" means all: without a number the editor stops early.
    const limit = Number.MAX_SAFE_INTEGER;
    return code?.getModel()?.findMatches(query, false, regex, caseSensitive, separators, regex, limit) ?? [];
  }

  /** Marks what is in sight: in a large text a letter may stand half a million times. */
  function paint() {
    const { NeverGrowsWhenTypingAtEdges: stickiness } = monaco.editor.TrackedRangeStickiness;
    const inSight = code?.getVisibleRanges() ?? [];
    const [top, bottom] = [inSight.at(0)?.startLineNumber ?? 0, inSight.at(-1)?.endLineNumber ?? 0];
    // The one before may reach into sight.
    const first = Math.max(0, firstFrom(matches, top) - 1);
    const shown = matches.slice(first, firstFrom(matches, bottom + 1));
    painted ??= code?.createDecorationsCollection();
    painted?.set(
      shown.map(({ range }, index) => ({
        range,
        options:
          first + index === current
            ? { className: 'tarvik-find-current', zIndex: 2, stickiness }
            : { className: 'tarvik-find-match', zIndex: 1, stickiness },
      })),
    );
  }

  function step(by: 1 | -1) {
    settle();
    if (matches.length === 0) return;
    current = (current + by + matches.length) % matches.length;
    reveal();
  }

  function reveal() {
    const match = matches[current];
    if (!code || !match) return;
    code.setSelection(match.range);
    code.revealRangeInCenterIfOutsideViewport(match.range, monaco.editor.ScrollType.Smooth);
    paint();
  }

  function replace(replaced: Match[]) {
    if (!code || readOnly || replaced.length === 0) return;
    const edits = replaced.map((match) => ({
      range: match.range,
      text: replacementFor(match, replacement),
      forceMoveMarkers: true,
    }));
    code.pushUndoStop();
    code.executeEdits('tarvik-find', edits);
    code.pushUndoStop();
  }

  function replaceOne() {
    settle();
    replace(matches.slice(current, current + 1));
    // The match after the replaced one is in front then.
    settle();
    reveal();
  }

  function replaceAll() {
    settle();
    replace(matches);
    refresh();
  }

  function onReplaceKey(event: KeyboardEvent) {
    if (event.key === 'Escape') hide();
    else if (event.key !== 'Enter') return;
    else if (event.metaKey || event.ctrlKey) replaceAll();
    else replaceOne();
    event.preventDefault();
    event.stopPropagation();
  }
;
async () => {


if(open){
   { svelteHTML.createElement("div", {   "class":['find-bar', 'glass', { 'with-replace': replacing }],"role":`search`,});
     { const $$_nottuBnocI1C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI1C({ target: __sveltets_2_any(), props: {             "icon":`chevron-down`,"label":replacing ? 'Hide replace' : 'Replace',"class":`disclose`,"aria-expanded":replacing,"disabled":readOnly,"onclick":() => (replacing = !replacing),}});}
     { svelteHTML.createElement("div", { "class":`line`,});
       { const $$_sdleiFdniF2C = __sveltets_2_ensureComponent(FindFields); const $$_sdleiFdniF2 = new $$_sdleiFdniF2C({ target: __sveltets_2_any(), props: {               query,options,summary,"none":query !== '' && matches.length === 0,"invalid":badPattern,"onSearch":(direction: SearchDirection) => step(direction === 'next' ? 1 : -1),"onChange":() => refresh(),"onClose":hide,}});fields = $$_sdleiFdniF2;/*Ωignore_startΩ*/() => query = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_sdleiFdniF2.$$bindings = 'query';/*Ωignore_startΩ*/() => options = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_sdleiFdniF2.$$bindings = 'options';}
     }
    if(replacing){
       { svelteHTML.createElement("div", { "class":`line`,});
         { svelteHTML.createElement("div", { "class":`replacement`,});
           { const $$_dleiF3C = __sveltets_2_ensureComponent(Field); const $$_dleiF3 = new $$_dleiF3C({ target: __sveltets_2_any(), props: {           "size":`small`,value:replacement,"placeholder":`Replace`,"aria-label":`Replace`,"onkeydown":onReplaceKey,}});/*Ωignore_startΩ*/() => replacement = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF3.$$bindings = 'value';}
         }
         { const $$_nottuB2C = __sveltets_2_ensureComponent(Button); new $$_nottuB2C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"size":`small`,"disabled":matches.length === 0,"onclick":replaceOne,}});  Button}
         { const $$_nottuB2C = __sveltets_2_ensureComponent(Button); new $$_nottuB2C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"size":`small`,"disabled":matches.length === 0,"onclick":replaceAll,}});  Button}
       }
    }
   }
}


};
return { props: {} as any as Props, exports: {} as any as { show: typeof show,dismiss: typeof dismiss,findNext: typeof findNext,findPrevious: typeof findPrevious }, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const EditorFind__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type EditorFind__SvelteComponent_ = ReturnType<typeof EditorFind__SvelteComponent_>;
/*Ωignore_endΩ*/export default EditorFind__SvelteComponent_;