///<reference types="svelte" />
;
  import type { Snippet } from 'svelte';
  import type { Tone } from './tones.ts';


  interface Props {
    tone?: Tone;
    title?: string;
    class?: string;
    children: Snippet;
  };function $$render() {



  let { tone = 'quiet', title, class: extra, children }: Props = $props();
;
async () => {


 { svelteHTML.createElement("span", {  "class":['tag', tone, extra],title,});;__sveltets_2_ensureSnippet(children()); }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Tag__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Tag__SvelteComponent_ = ReturnType<typeof Tag__SvelteComponent_>;
/*Ωignore_endΩ*/export default Tag__SvelteComponent_;