///<reference types="svelte" />
;
  const SWATCHES = {
    Graphite: '#3d4046',
    Slate: '#555960',
    Silver: '#a8adb5',
    White: '#e2e4e8',
    Green: '#65b978',
    Sky: '#6b91d0',
    Blue: '#4d76bb',
    Purple: '#9a77d0',
    Orange: '#d97757',
    Amber: '#d3a653',
    Red: '#d85f5f',
  };

  /** Whether a check on this colour is to be light. */
  function isDark(color: string): boolean {
    const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((at) => parseInt(color.slice(at, at + 2), 16));
    return 0.3 * red + 0.59 * green + 0.11 * blue < 128;
  }
;;

  import Icon from '../components/Icon.svelte';

 type $$ComponentProps =  { label: string; color: string; onpick: (color: string) => void };function $$render() {


  let { label, color, onpick }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();
;
async () => {




 { svelteHTML.createElement("div", { "class":`swatch-row`,});
   { svelteHTML.createElement("span", { "class":`swatch-label`,});label; }
     for(let [name, value] of __sveltets_2_ensureArray(Object.entries(SWATCHES))){name;
    const picked = $derived(color.toLowerCase() === value);
     { svelteHTML.createElement("button", {              "type":`button`,"class":['swatch', { picked, dark: isDark(value) }],"title":name,"aria-label":`${label} ${name}`,"aria-pressed":picked,"onclick":() => onpick(value),});__sveltets_2_ensureType(String, Number, value);
      if(picked){ { const $$_nocI2C = __sveltets_2_ensureComponent(Icon); new $$_nocI2C({ target: __sveltets_2_any(), props: {    "name":`check`,"size":12,}});}}
       { svelteHTML.createElement("span", {  "class":`cover`,"title":"",}); }
     }
  }
   { svelteHTML.createElement("span", { "class":`rule`,}); }
   { svelteHTML.createElement("input", {         "type":`color`,"value":color,"aria-label":`Custom ${label.toLowerCase()} colour`,"oninput":(event) => onpick(event.currentTarget.value),});}
 }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const SwatchRow__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type SwatchRow__SvelteComponent_ = ReturnType<typeof SwatchRow__SvelteComponent_>;
/*Ωignore_endΩ*/export default SwatchRow__SvelteComponent_;