///<reference types="svelte" />
;
  import { moveChoice } from './radio-keys.ts';
function $$render<Value extends string>() {


  interface Option {
    value: Value;
    label: string;
    title?: string;
    disabled?: boolean;
  }

  interface Props {
    options: readonly Option[];
    value: Value;
    onchange: (value: Value) => void;
    /** The name of the group. */
    label: string;
    /** What one choice is called here: each button carries it as its class, and its value as `data-NAME`. */
    name?: string;
    disabled?: boolean;
    class?: string;
  }

  let { options, value, onchange, label, name = 'segment', disabled = false, class: extra }: Props = $props();
;
async () => {


 { svelteHTML.createElement("div", {     "class":['segmented', extra],"role":`radiogroup`,"aria-label":label,});
     for(let option of __sveltets_2_ensureArray(options)){option.value;
     { svelteHTML.createElement("button", {                    "type":`button`,"role":`radio`,"class":name,...{ [`data-${name}`]: option.value },"aria-checked":option.value === value,"tabindex":option.value === value ? 0 : -1,"title":option.title,"disabled":disabled || option.disabled,"onclick":() => option.value !== value && onchange(option.value),"onkeydown":moveChoice,});
      option.label;
     }
  }
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
class __sveltets_Render<Value extends string> {
    props(): ReturnType<typeof $$render<Value>>['props'] { return null as any; }
    events(): ReturnType<typeof $$render<Value>>['events'] { return null as any; }
    slots(): ReturnType<typeof $$render<Value>>['slots'] { return null as any; }
    bindings() { return __sveltets_$$bindings(''); }
    exports() { return {}; }
}

interface $$IsomorphicComponent {
    new <Value extends string>(options: import('svelte').ComponentConstructorOptions<ReturnType<__sveltets_Render<Value>['props']>>): import('svelte').SvelteComponent<ReturnType<__sveltets_Render<Value>['props']>, ReturnType<__sveltets_Render<Value>['events']>, ReturnType<__sveltets_Render<Value>['slots']>> & { $$bindings?: ReturnType<__sveltets_Render<Value>['bindings']> } & ReturnType<__sveltets_Render<Value>['exports']>;
    <Value extends string>(internal: unknown, props: ReturnType<__sveltets_Render<Value>['props']> & {}): ReturnType<__sveltets_Render<Value>['exports']>;
    z_$$bindings?: ReturnType<__sveltets_Render<any>['bindings']>;
}
const Segmented__SvelteComponent_: $$IsomorphicComponent = null as any;
/*Ωignore_startΩ*/type Segmented__SvelteComponent_<Value extends string> = InstanceType<typeof Segmented__SvelteComponent_<Value>>;
/*Ωignore_endΩ*/export default Segmented__SvelteComponent_;