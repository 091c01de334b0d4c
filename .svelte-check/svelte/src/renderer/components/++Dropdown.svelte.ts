///<reference types="svelte" />
;
  import { tick } from 'svelte';
  import Icon from './Icon.svelte';
  import MenuItem from './MenuItem.svelte';
  import Popup from './Popup.svelte';


  interface Option {
    value: string;
    label: string;
    hint?: string;
  };

  interface Props {
    options: readonly Option[];
    value: string;
    onchange: (value: string) => void;
    /** The name of the control. */
    label: string;
    id?: string;
    disabled?: boolean;
    compact?: boolean;
  };function $$render() {




  let { options, value, onchange, label, id, disabled = false, compact = false }: Props = $props();

  const listId = $props.id();
  let open = $state(false);
  let active = $state(0);
  let trigger: HTMLButtonElement;
  const chosen = $derived(options.find((option) => option.value === value));

  async function moveTo(index: number) {
    active = Math.max(0, Math.min(index, options.length - 1));
    await tick();
    document.getElementById(`${listId}-${active}`)?.scrollIntoView({ block: 'nearest' });
  }

  function show() {
    if (disabled || options.length === 0) return;
    open = true;
    void moveTo(options.findIndex((option) => option.value === value));
  }

  function close() {
    open = false;
    trigger.focus();
  }

  function pick(index: number) {
    const option = options[index];
    if (option && option.value !== value) onchange(option.value);
    close();
  }

  /** The next option that begins with the letter; the active one comes last, so that repeating it goes round. */
  function find(letter: string) {
    for (let step = 1; step <= options.length; step++) {
      const index = (active + step) % options.length;
      if (options[index]?.label.toLowerCase().startsWith(letter)) return void moveTo(index);
    }
  }

  function onkeydown(event: KeyboardEvent) {
    const { key } = event;
    if (!open) {
      if (!['ArrowDown', 'ArrowUp', 'Enter', ' '].includes(key)) return;
      event.preventDefault();
      return show();
    }
    if (key === 'Tab') {
      open = false;
      return;
    }
    if (key === 'ArrowDown') void moveTo(active + 1);
    else if (key === 'ArrowUp') void moveTo(active - 1);
    else if (key === 'Home') void moveTo(0);
    else if (key === 'End') void moveTo(options.length - 1);
    else if (key === 'Enter' || key === ' ') pick(active);
    else if (key === 'Escape') close();
    else if (key.length === 1 && !event.metaKey && !event.ctrlKey) find(key.toLowerCase());
    else return;
    event.preventDefault();
    event.stopPropagation();
  }
;
async () => {


 { svelteHTML.createElement("div", { "class":['dropdown', { compact, open, disabled }],});
   { const $$_button1 = svelteHTML.createElement("button", {                       "type":`button`,"class":`trigger`,id,disabled,"role":`combobox`,"aria-label":label,"aria-haspopup":`listbox`,"aria-expanded":open,"aria-controls":listId,"aria-activedescendant":open ? `${listId}-${active}` : undefined,"onclick":() => (open ? close() : show()),onkeydown,});trigger = $$_button1;
     { svelteHTML.createElement("span", { "class":`label cut`,});chosen?.label ?? ''; }
    if(chosen?.hint){ { svelteHTML.createElement("span", { "class":`hint cut`,});chosen.hint; }}
     { svelteHTML.createElement("span", { "class":`turn`,}); { const $$_nocI3C = __sveltets_2_ensureComponent(Icon); new $$_nocI3C({ target: __sveltets_2_any(), props: {    "name":`chevron-down`,"size":14,}});} }
   }
  if(open){
     { const $$_pupoP1C = __sveltets_2_ensureComponent(Popup); new $$_pupoP1C({ target: __sveltets_2_any(), props: {           children:() => { return __sveltets_2_any(0); },"fit":true,"maxHeight":260,"onClose":close,"class":`options`,"role":`listbox`,"id":listId,"aria-label":label,}});
          for(let option of __sveltets_2_ensureArray(options)){let index = 1;option.value;
         { const $$_metIuneM2C = __sveltets_2_ensureComponent(MenuItem); new $$_metIuneM2C({ target: __sveltets_2_any(), props: {                         "id":`${listId}-${index}`,"role":`option`,"aria-checked":undefined,"aria-selected":option.value === value,"class":['option', index === active && 'active'],"tabindex":-1,"label":option.label,"hint":option.hint,"checked":option.value === value,"onpointermove":() => (active = index),"onpointerdown":(event) => event.preventDefault(),"onclick":() => pick(index),}});}
      }
     Popup}
  }
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Dropdown__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Dropdown__SvelteComponent_ = ReturnType<typeof Dropdown__SvelteComponent_>;
/*Ωignore_endΩ*/export default Dropdown__SvelteComponent_;