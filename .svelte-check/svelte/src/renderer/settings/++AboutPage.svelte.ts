///<reference types="svelte" />
;
  import type { About } from '../../shared/updates.ts';
  import Setting from './Setting.svelte';
function $$render() {


  let about = $state.raw<About | null>(null);
  void tarvik.about().then((answer) => (about = answer));

  const parts = $derived(
    about && [
      { name: 'Window', version: about.shell },
      { name: 'Chromium', version: about.browser },
      { name: 'Node.js', version: about.runtime },
    ],
  );
;
async () => {

if(about && parts){
   { const $$_gnitteS0C = __sveltets_2_ensureComponent(Setting); new $$_gnitteS0C({ target: __sveltets_2_any(), props: { children:() => { return __sveltets_2_any(0); },"title":`Tarvik`,}});
     { svelteHTML.createElement("p", {}); about.version; }
   Setting}
   { const $$_gnitteS0C = __sveltets_2_ensureComponent(Setting); new $$_gnitteS0C({ target: __sveltets_2_any(), props: { children:() => { return __sveltets_2_any(0); },"title":`Updates`,}});
     { svelteHTML.createElement("p", {});      }
   Setting}
   { const $$_gnitteS0C = __sveltets_2_ensureComponent(Setting); new $$_gnitteS0C({ target: __sveltets_2_any(), props: { children:() => { return __sveltets_2_any(0); },"title":`Runtime`,}});
     { svelteHTML.createElement("dl", {});
         for(let { name, version } of __sveltets_2_ensureArray(parts)){name;
         { svelteHTML.createElement("dt", {});name; }
         { svelteHTML.createElement("dd", {});version; }
      }
     }
   Setting}
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const AboutPage__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type AboutPage__SvelteComponent_ = ReturnType<typeof AboutPage__SvelteComponent_>;
/*Ωignore_endΩ*/export default AboutPage__SvelteComponent_;