///<reference types="svelte" />
;
  import { untrack } from 'svelte';
  import Field from './Field.svelte';


  interface Props {
    value: string;
    placeholder?: string;
    /** Starts with the part before the last dot selected: an ending is rarely what changes. */
    keepExtension?: boolean;
    onCommit: (text: string) => unknown;
    onCancel: () => void;
  };function $$render() {



  let { value, placeholder = '', keepExtension = true, onCommit, onCancel }: Props = $props();

  let text = $state(untrack(() => value));
  let field = $state<HTMLInputElement>();
  let settled = false;

  $effect(() => {
    if (!field) return;
    const dot = untrack(() => (keepExtension ? value.lastIndexOf('.') : 0));
    field.focus();
    field.setSelectionRange(0, dot > 0 ? dot : field.value.length);
  });

  function settle(end: () => unknown) {
    if (settled) return;
    settled = true;
    void end();
  }

  function onkeydown(event: KeyboardEvent) {
    // Neither the view around it nor the window may take a letter for a command.
    event.stopPropagation();
    if (event.isComposing) return;
    if (event.key === 'Enter') settle(() => onCommit(text));
    else if (event.key === 'Escape') settle(onCancel);
    else return;
    event.preventDefault();
  }
;
async () => {


 { svelteHTML.createElement("div", { "class":`inline`,});
   { const $$_dleiF1C = __sveltets_2_ensureComponent(Field); const $$_dleiF1 = new $$_dleiF1C({ target: __sveltets_2_any(), props: {             "size":`small`,value:text,element:field,"aria-label":placeholder || 'Name',placeholder,onkeydown,"onblur":() => settle(() => onCommit(text)),}});/*Ωignore_startΩ*/() => text = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF1.$$bindings = 'value';/*Ωignore_startΩ*/() => field = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF1.$$bindings = 'element';}
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const InlineInput__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type InlineInput__SvelteComponent_ = ReturnType<typeof InlineInput__SvelteComponent_>;
/*Ωignore_endΩ*/export default InlineInput__SvelteComponent_;