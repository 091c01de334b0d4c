///<reference types="svelte" />
;
  import Button from '../components/Button.svelte';
  import { showOnTop } from '../components/layers.ts';
  import FileMark from '../files/FileMark.svelte';
  import { folderOf, nameOf } from '../files/paths.ts';
  import { app } from '../state/app.ts';
function $$render() {


  const MARGIN = 8;

  /** Below the pointer, or above it near the end of the window. */
  function place(node: HTMLElement) {
    showOnTop(node);
    $effect(() => {
      if (!app.fileCard) return;
      const { x, y } = app.fileCard;
      const { width, height } = node.getBoundingClientRect();
      const below = y + 14;
      const fits = below + height <= innerHeight - MARGIN;
      node.style.left = `${Math.max(MARGIN, Math.min(x - 12, innerWidth - width - MARGIN))}px`;
      node.style.top = `${fits ? below : Math.max(MARGIN, y - height - 10)}px`;
    });
  }

  function onkeydown(event: KeyboardEvent) {
    if (event.key === 'Escape' && app.fileCard) app.closeFileCard();
  }
;
async () => {


 { svelteHTML.createElement("svelte:window", { onkeydown,});}

if(app.fileCard){
  const { mention, targets } = $derived(app.fileCard);
   { svelteHTML.createElement("div", {                "class":`card glass`,"role":`dialog`,"aria-label":`File`,"tabindex":-1,"popover":`manual`,"onpointerenter":() => app.hoverFileCard(true),"onpointerleave":() => app.hoverFileCard(false),[Symbol("@attach")]:place,});
       for(let target of __sveltets_2_ensureArray(targets)){target.path;
      const name = $derived(nameOf(target.path));
       { svelteHTML.createElement("div", { "class":`target`,});
         { const $$_kraMeliF2C = __sveltets_2_ensureComponent(FileMark); new $$_kraMeliF2C({ target: __sveltets_2_any(), props: { name,}});}
         { svelteHTML.createElement("span", { "class":`name`,});name;mention.line === undefined ? '' : `:${mention.line}`; }
         { svelteHTML.createElement("span", {   "class":`folder`,"title":target.relative,}); { svelteHTML.createElement("bdi", {});folderOf(target.relative); } }
         { const $$_nottuB2C = __sveltets_2_ensureComponent(Button); new $$_nottuB2C({ target: __sveltets_2_any(), props: {   children:() => { return __sveltets_2_any(0); },"size":`small`,"onclick":() => app.openFileMention(target, mention),}});  Button}
       }
    }
   }
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const FileLinkCard__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type FileLinkCard__SvelteComponent_ = ReturnType<typeof FileLinkCard__SvelteComponent_>;
/*Ωignore_endΩ*/export default FileLinkCard__SvelteComponent_;