///<reference types="svelte" />
;
  import Button from './Button.svelte';
  import Field from './Field.svelte';
  import Modal from './Modal.svelte';


  interface Props {
    title: string;
    label: string;
    /** The text to start from. It may arrive late; what the developer has typed stays. */
    value?: string;
    loading?: boolean;
    multiline?: boolean;
    confirmLabel?: string;
    danger?: boolean;
    onConfirm: (text: string) => void;
    onClose: () => void;
  };function $$render() {



  let {
    title,
    label,
    value = '',
    loading = false,
    multiline = false,
    confirmLabel = 'OK',
    danger = false,
    onConfirm,
    onClose,
  }: Props = $props();

  let typed = $state<string | null>(null);
  const text = $derived(typed ?? value);

  let field = $state<HTMLInputElement | HTMLTextAreaElement>();
  $effect(() => {
    field?.focus();
    if (!multiline) field?.select();
  });

  function confirm() {
    const answer = text.trim();
    if (!answer) return;
    onConfirm(answer);
    onClose();
  }

  function onkeydown(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.isComposing) return;
    if (multiline && !event.metaKey && !event.ctrlKey) return;
    event.preventDefault();
    confirm();
  }
;
async () => {


 { const $$_ladoM0C = __sveltets_2_ensureComponent(Modal); new $$_ladoM0C({ target: __sveltets_2_any(), props: {children:() => { return __sveltets_2_any(0); },onClose,}});
   { svelteHTML.createElement("div", {         "class":`dialog glass`,"role":`dialog`,"aria-modal":`true`,"aria-label":title,"tabindex":-1,});
     { svelteHTML.createElement("h2", {});title; }
     { svelteHTML.createElement("label", { "for":`prompt-field`,});label; }
     { const $$_dleiF2C = __sveltets_2_ensureComponent(Field); const $$_dleiF2 = new $$_dleiF2C({ target: __sveltets_2_any(), props: {                "id":`prompt-field`,"size":`dialog`,multiline,"rows":multiline ? 6 : undefined,"placeholder":multiline && loading ? 'Reading the commits…' : undefined,value:__sveltets_2_get_set_binding(() => text,(next) => (typed = next)),element:field,onkeydown,}});$$_dleiF2.$$bindings = 'value';/*Ωignore_startΩ*/() => field = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF2.$$bindings = 'element';}
     { svelteHTML.createElement("div", { "class":`answers`,});
       { const $$_nottuB3C = __sveltets_2_ensureComponent(Button); new $$_nottuB3C({ target: __sveltets_2_any(), props: {   children:() => { return __sveltets_2_any(0); },"size":`dialog`,"onclick":onClose,}});  Button}
       { const $$_nottuB3C = __sveltets_2_ensureComponent(Button); new $$_nottuB3C({ target: __sveltets_2_any(), props: {       children:() => { return __sveltets_2_any(0); },"primary":true,danger,"size":`dialog`,"disabled":!text.trim(),"onclick":confirm,}});confirmLabel; Button}
     }
   }
 Modal}


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const PromptDialog__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type PromptDialog__SvelteComponent_ = ReturnType<typeof PromptDialog__SvelteComponent_>;
/*Ωignore_endΩ*/export default PromptDialog__SvelteComponent_;