///<reference types="svelte" />
;
  import type { BranchInfo } from '../../shared/git.ts';
  import Field from '../components/Field.svelte';
  import Icon from '../components/Icon.svelte';
  import MenuItem from '../components/MenuItem.svelte';
  import { nameOf } from '../files/paths.ts';
  import { app } from '../state/app.ts';
  import { foldered, trackText, type BranchFolder } from './branch-folders.ts';


  interface Props {
    filter: string;
    /** The folders folded shut; while filtering every folder is open. */
    folded: ReadonlySet<string>;
    /** `x` and `y` are where the branch's own menu belongs. */
    onpick: (branch: BranchInfo, x: number, y: number) => void;
  };function $$render() {
 const entry/*Ωignore_positionΩ*/ = (branch: BranchInfo, label: string, nested: boolean)/*Ωignore_startΩ*/: ReturnType<import('svelte').Snippet>/*Ωignore_endΩ*/ => { async ()/*Ωignore_positionΩ*/ => {
   { const $$_metIuneM0C = __sveltets_2_ensureComponent(MenuItem); new $$_metIuneM0C({ target: __sveltets_2_any(), props: {              children:() => { return __sveltets_2_any(0); },"class":['entry', { current: branch.current, nested }],label,"labelClass":`bname`,"checked":branch.current,"title":branch.name,"onclick":(event) => pick(event, branch),"oncontextmenu":(event) => pick(event, branch),}});
     { svelteHTML.createElement("span", { "class":`track`,});branch.remote ? '' : trackText(branch); }
     { const $$_nocI1C = __sveltets_2_ensureComponent(Icon); new $$_nocI1C({ target: __sveltets_2_any(), props: {    "name":`chevron`,"size":14,}});}
   MenuItem}
};return __sveltets_2_any(0)}; const folder/*Ωignore_positionΩ*/ = ({ path, branches }: BranchFolder)/*Ωignore_startΩ*/: ReturnType<import('svelte').Snippet>/*Ωignore_endΩ*/ => { async ()/*Ωignore_positionΩ*/ => {
  const shut = $derived(folded.has(path) && sought === '');
  if(path !== ''){
     { svelteHTML.createElement("button", {       "type":`button`,"class":`folder list-row`,"aria-expanded":!shut,"onclick":() => fold(path),});
       { svelteHTML.createElement("span", { "class":['twisty', { collapsed: shut }],}); { const $$_nocI2C = __sveltets_2_ensureComponent(Icon); new $$_nocI2C({ target: __sveltets_2_any(), props: {    "name":`chevron-down`,"size":14,}});} }
       { svelteHTML.createElement("span", { "class":`fname cut`,});path; }
       { svelteHTML.createElement("span", { "class":`fcount`,});branches.length; }
     }
  }
  if(path === '' || !shut){
       for(let branch of __sveltets_2_ensureArray(branches)){branch.name;
      ;__sveltets_2_ensureSnippet(entry(branch, nameOf(branch.name), path !== ''));
    }
  }
};return __sveltets_2_any(0)};


  let { filter = $bindable(), folded = $bindable(), onpick }: Props = $props()/*Ωignore_startΩ*/;filter;folded;/*Ωignore_endΩ*/;

  const FILTER_FROM = 9;

  const sought = $derived(filter.trim().toLowerCase());
  const matching = $derived(app.branches.filter((branch) => branch.name.toLowerCase().includes(sought)));
  const current = $derived(matching.find((branch) => branch.current));
  const groups = $derived(
    [
      { title: 'Local', branches: matching.filter((branch) => !branch.remote && !branch.current) },
      { title: 'Remote', branches: matching.filter((branch) => branch.remote) },
    ].filter((group) => group.branches.length > 0),
  );

  function fold(path: string) {
    const next = new Set(folded);
    if (!next.delete(path)) next.add(path);
    folded = next;
  }

  function pick(event: MouseEvent, branch: BranchInfo) {
    event.preventDefault();
    const { right, top } = (event.currentTarget as HTMLElement).getBoundingClientRect();
    onpick(branch, Math.round(right - 8), Math.round(top));
  }

  function onkeydown(event: KeyboardEvent) {
    if (event.key !== 'Escape' || filter === '') return;
    event.preventDefault();
    filter = '';
  }
;
async () => {






if(app.branches.length >= FILTER_FROM){
   { svelteHTML.createElement("div", { "class":`filter`,});
     { const $$_dleiF1C = __sveltets_2_ensureComponent(Field); const $$_dleiF1 = new $$_dleiF1C({ target: __sveltets_2_any(), props: {         "icon":`search`,"placeholder":`Filter branches`,"aria-label":`Filter branches`,value:filter,onkeydown,}});/*Ωignore_startΩ*/() => filter = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF1.$$bindings = 'value';}
   }
}
 { svelteHTML.createElement("div", { "class":`branches`,});
  if(current){
     { svelteHTML.createElement("h3", {});  }
    ;__sveltets_2_ensureSnippet(entry(current, current.name, false));
  }
     for(let { title, branches } of __sveltets_2_ensureArray(groups)){title;
     { svelteHTML.createElement("h3", {});title; }
       for(let group of __sveltets_2_ensureArray(foldered(branches))){group.path;
      ;__sveltets_2_ensureSnippet(folder(group));
    }
  }
  if(!current && groups.length === 0){
     { svelteHTML.createElement("p", {});sought ? `No branch matches “${filter}”` : 'No branches yet'; }
  }
 }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings('filter', 'folded'), slots: {}, events: {} }}
const BranchList__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type BranchList__SvelteComponent_ = ReturnType<typeof BranchList__SvelteComponent_>;
/*Ωignore_endΩ*/export default BranchList__SvelteComponent_;