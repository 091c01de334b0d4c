///<reference types="svelte" />
;
  import Button from '../components/Button.svelte';
  import Icon from '../components/Icon.svelte';
  import { app } from '../state/app.ts';
  import { readableSize } from './readable-size.ts';

 type $$ComponentProps =  { id: string };function $$render() {


  let { id }:/*Ωignore_startΩ*/$$ComponentProps/*Ωignore_endΩ*/ = $props();

  const tab = $derived(app.documentOf(id));
  const media = $derived(tab?.media);
  // A changed file has another address, and is fetched again.
  const source = $derived(media && `${media.url}?v=${encodeURIComponent(media.version)}`);

  let failed = $state<string | undefined>();
  let size = $state({ width: 0, height: 0 });
  let actual = $state(false);

  const scalable = $derived(media?.kind === 'image' && size.width > 0);
  const onerror = () => (failed = source);

  function onload({ currentTarget }: Event) {
    const { naturalWidth: width, naturalHeight: height } = currentTarget as HTMLImageElement;
    size = { width, height };
  }
;
async () => {


if(media && tab){
   { svelteHTML.createElement("div", { "class":`media`,});
     { svelteHTML.createElement("div", { "class":['stage', media.kind, { actual }],});
      if(failed === source){
         { svelteHTML.createElement("p", {   "class":`note`,"role":`alert`,});    }
      } else if (media.kind === 'image'){
         { svelteHTML.createElement("button", {       "type":`button`,"class":`picture`,"disabled":!scalable,"onclick":() => (actual = !actual),});
           { svelteHTML.createElement("img", {      "src":source,"alt":tab.name,onload,onerror,});}
         }
      } else if (media.kind === 'video'){
        
         { svelteHTML.createElement("video", {    "src":source,"controls":true,"preload":`metadata`,onerror,}); }
      }else{
         { svelteHTML.createElement("div", { "class":`sound`,});
           { const $$_nocI3C = __sveltets_2_ensureComponent(Icon); new $$_nocI3C({ target: __sveltets_2_any(), props: {    "name":`audio`,"size":48,}});}
           { svelteHTML.createElement("p", {});tab.name; }
           { svelteHTML.createElement("audio", {    "src":source,"controls":true,"preload":`metadata`,onerror,}); }
         }
      }
     }
     { svelteHTML.createElement("footer", {});
       { svelteHTML.createElement("span", { "class":`fact`,});media.mime; }
      if(size.width > 0){ { svelteHTML.createElement("span", { "class":`fact`,});size.width;  size.height; }}
       { svelteHTML.createElement("span", { "class":`fact`,});readableSize(media.size); }
       { svelteHTML.createElement("span", { "class":`space`,}); }
      if(scalable){
         { const $$_nottuB2C = __sveltets_2_ensureComponent(Button); new $$_nottuB2C({ target: __sveltets_2_any(), props: {   children:() => { return __sveltets_2_any(0); },"bare":true,"size":`small`,"onclick":() => (actual = !actual),}});actual ? 'Fit' : 'Actual size'; Button}
      }
       { const $$_nottuB2C = __sveltets_2_ensureComponent(Button); new $$_nottuB2C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"bare":true,"size":`small`,"title":`Open this file in the code editor`,"onclick":() => app.openAsText(id),}});
          
       Button}
     }
   }
}


};
return { props: {} as any as $$ComponentProps, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const MediaPreview__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type MediaPreview__SvelteComponent_ = ReturnType<typeof MediaPreview__SvelteComponent_>;
/*Ωignore_endΩ*/export default MediaPreview__SvelteComponent_;