///<reference types="svelte" />
;
  export type SearchDirection = 'next' | 'previous';
;;

  import Count from './Count.svelte';
  import Field from './Field.svelte';
  import IconButton from './IconButton.svelte';
  import MatchToggles, { type SearchOptions } from './MatchToggles.svelte';


  interface Props {
    query: string;
    options: SearchOptions;
    /** What was found, in a few words. */
    summary: string;
    /** The text or its options say nothing that could be found. */
    none: boolean;
    invalid?: boolean;
    placeholder?: string;
    onSearch: (direction: SearchDirection) => void;
    /** Another text or other options; without it they search for the next match. */
    onChange?: () => void;
    onClose: () => void;
  };function $$render() {



  let {
    query = $bindable(),
    options = $bindable(),
    summary,
    none,
    invalid = false,
    placeholder = 'Find',
    onSearch,
    onChange = () => onSearch('next'),
    onClose,
  }: Props = $props()/*Ωignore_startΩ*/;query;options;/*Ωignore_endΩ*/;

  let field: HTMLInputElement | HTMLTextAreaElement | undefined = $state();

   function focus() {
    field?.focus();
    field?.select();
  }

  function toggle(option: keyof SearchOptions) {
    options = { ...options, [option]: !options[option] };
    onChange();
  }

  function onkeydown(event: KeyboardEvent) {
    const again = event.key.toLowerCase() === 'g' && (event.metaKey || event.ctrlKey);
    if (event.key === 'Escape') onClose();
    else if (event.key === 'Enter' || again) onSearch(event.shiftKey ? 'previous' : 'next');
    else return;
    event.preventDefault();
    event.stopPropagation();
  }
;
async () => {




 { svelteHTML.createElement("div", { "class":`find-field`,});
   { const $$_dleiF1C = __sveltets_2_ensureComponent(Field); const $$_dleiF1 = new $$_dleiF1C({ target: __sveltets_2_any(), props: {              "size":`small`,element:field,value:query,placeholder,invalid,"aria-label":placeholder,"oninput":onChange,onkeydown,after:() => { async ()/*Ωignore_positionΩ*/ => {
       { const $$_selggoThctaM0C = __sveltets_2_ensureComponent(MatchToggles); new $$_selggoThctaM0C({ target: __sveltets_2_any(), props: {   options,"onToggle":toggle,}});}
    };return __sveltets_2_any(0)},}});/*Ωignore_startΩ*/() => field = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF1.$$bindings = 'element';/*Ωignore_startΩ*/() => query = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF1.$$bindings = 'value';/*Ωignore_startΩ*/const {after} = $$_dleiF1.$$prop_def;/*Ωignore_endΩ*/
    
   Field}
 }
 { const $$_tnuoC0C = __sveltets_2_ensureComponent(Count); new $$_tnuoC0C({ target: __sveltets_2_any(), props: {   "text":summary,none,}});}
 { const $$_nottuBnocI0C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI0C({ target: __sveltets_2_any(), props: {        "icon":`chevron-down`,"label":`Previous  ⇧⏎`,"class":`up`,"onclick":() => onSearch('previous'),}});}
 { const $$_nottuBnocI0C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI0C({ target: __sveltets_2_any(), props: {      "icon":`chevron-down`,"label":`Next  ⏎`,"onclick":() => onSearch('next'),}});}
 { const $$_nottuBnocI0C = __sveltets_2_ensureComponent(IconButton); new $$_nottuBnocI0C({ target: __sveltets_2_any(), props: {      "icon":`close`,"label":`Close  ⎋`,"onclick":onClose,}});}


};
return { props: {} as any as Props, exports: {} as any as { focus: typeof focus }, bindings: __sveltets_$$bindings('query', 'options'), slots: {}, events: {} }}
const FindFields__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type FindFields__SvelteComponent_ = ReturnType<typeof FindFields__SvelteComponent_>;
/*Ωignore_endΩ*/export default FindFields__SvelteComponent_;