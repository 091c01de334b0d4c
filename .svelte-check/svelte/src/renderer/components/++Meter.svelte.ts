///<reference types="svelte" />
;
  import type { Tone } from './tones.ts';

 type $$ComponentProps =  { value: number; tone?: Tone; label: string; width?: number };function $$render() {


  let {
    value,
    tone = 'quiet',
    label,
    width = 48,
  }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();
  const share = $derived(Math.min(1, Math.max(0, value)) * 100);
;
async () => {


  { svelteHTML.createElement("span", {             "class":['meter', tone],"role":`meter`,"aria-label":label,"aria-valuenow":Math.round(share),"aria-valuemin":0,"aria-valuemax":100,});__sveltets_2_ensureType(String, Number, `${width} `);
   { svelteHTML.createElement("span", { });__sveltets_2_ensureType(String, Number, `${share} `); }
 }


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Meter__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Meter__SvelteComponent_ = ReturnType<typeof Meter__SvelteComponent_>;
/*Ωignore_endΩ*/export default Meter__SvelteComponent_;