///<reference types="svelte" />
;
  import type { BranchInfo } from '../../shared/git.ts';
  import Button from '../components/Button.svelte';
  import ContextMenu, { type ContextMenuItem } from '../components/ContextMenu.svelte';
  import Dot from '../components/Dot.svelte';
  import Field from '../components/Field.svelte';
  import Icon from '../components/Icon.svelte';
  import MenuItem from '../components/MenuItem.svelte';
  import Popup from '../components/Popup.svelte';
  import PromptDialog from '../components/PromptDialog.svelte';
  import Spinner from '../components/Spinner.svelte';
  import WidgetButton from '../components/WidgetButton.svelte';
  import { app } from '../state/app.ts';
  import BranchList from './BranchList.svelte';
function $$render() {


  let open = $state(false);
  let creating = $state(false);
  let newName = $state('');
  let nameField = $state<HTMLInputElement | HTMLTextAreaElement>();
  let filter = $state('');
  let folded = $state.raw<ReadonlySet<string>>(new Set());
  let menu = $state.raw<{ x: number; y: number; items: ContextMenuItem[] } | null>(null);
  let branchingFrom = $state<string | null>(null);

  const status = $derived(app.git);
  const remotes = [
    { label: 'Fetch', run: () => app.fetch() },
    { label: 'Pull', run: () => app.pull() },
    { label: 'Push', run: () => app.push() },
  ];

  $effect(() => nameField?.focus());

  function close() {
    open = false;
    creating = false;
  }

  function closing(run: () => unknown) {
    return () => {
      open = false;
      void run();
    };
  }

  async function create() {
    const name = newName.trim();
    if (!name || !(await app.createBranch(name, true))) return;
    newName = '';
    close();
  }

  function onkeydown(event: KeyboardEvent) {
    if (event.isComposing) return;
    if (event.key === 'Enter') void create();
    else if (event.key === 'Escape') creating = false;
    else return;
    event.preventDefault();
  }

  function itemsOf({ name }: BranchInfo): ContextMenuItem[] {
    const isCurrent = name === status?.branch;
    return [
      { label: `New Branch from ${name}…`, run: () => (branchingFrom = name) },
      ...(isCurrent
        ? []
        : [{ label: `Checkout ${name}`, separatorBefore: true, run: closing(() => app.checkout(name)) }]),
      { label: 'Copy branch name', separatorBefore: true, run: closing(() => app.copyText(name, `Copied ${name}`)) },
    ];
  }
;
async () => {


if(status?.isRepository){
   { svelteHTML.createElement("div", { "class":`branch-widget`,});
     { const $$_nottuBtegdiW1C = __sveltets_2_ensureComponent(WidgetButton); const $$_nottuBtegdiW1 = new $$_nottuBtegdiW1C({ target: __sveltets_2_any(), props: {  children:() => { return __sveltets_2_any(0); },open,"data-tour":`branch`,}});/*Ωignore_startΩ*/() => open = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_nottuBtegdiW1.$$bindings = 'open';
       { const $$_nocI2C = __sveltets_2_ensureComponent(Icon); new $$_nocI2C({ target: __sveltets_2_any(), props: {    "name":`branch`,"size":16,}});}
      if(app.gitRemoteOp){
         { const $$_rennipS2C = __sveltets_2_ensureComponent(Spinner); new $$_rennipS2C({ target: __sveltets_2_any(), props: {}});}
         { svelteHTML.createElement("span", { "class":`name working cut`,});app.gitRemoteOp;  }
      }else{
         { svelteHTML.createElement("span", { "class":`name cut`,});status.branch; }
        if(status.ahead > 0){ { svelteHTML.createElement("span", { "class":`count`,}); status.ahead; }}
        if(status.behind > 0){ { svelteHTML.createElement("span", { "class":`count`,}); status.behind; }}
        if(app.changedCount > 0){ { const $$_toD2C = __sveltets_2_ensureComponent(Dot); new $$_toD2C({ target: __sveltets_2_any(), props: {  "title":`${app.changedCount} changed`,}});}}
      }
     WidgetButton}

    if(open){
       { const $$_pupoP1C = __sveltets_2_ensureComponent(Popup); new $$_pupoP1C({ target: __sveltets_2_any(), props: {     children:() => { return __sveltets_2_any(0); },"class":`menu branch-popup`,"maxHeight":560,"onClose":close,}});
         { svelteHTML.createElement("div", { "class":`menu-actions`,});
             for(let { label, run } of __sveltets_2_ensureArray(remotes)){label;
             { const $$_nottuB3C = __sveltets_2_ensureComponent(Button); new $$_nottuB3C({ target: __sveltets_2_any(), props: {   children:() => { return __sveltets_2_any(0); },"disabled":app.gitRemoteOp !== null,"onclick":closing(run),}});label; Button}
          }
         }
        if(creating){
           { svelteHTML.createElement("div", { "class":`new-branch`,});
             { const $$_dleiF3C = __sveltets_2_ensureComponent(Field); const $$_dleiF3 = new $$_dleiF3C({ target: __sveltets_2_any(), props: {          "placeholder":`New branch name`,"aria-label":`New branch name`,value:newName,element:nameField,onkeydown,}});/*Ωignore_startΩ*/() => newName = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF3.$$bindings = 'value';/*Ωignore_startΩ*/() => nameField = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_dleiF3.$$bindings = 'element';}
             { const $$_nottuB3C = __sveltets_2_ensureComponent(Button); new $$_nottuB3C({ target: __sveltets_2_any(), props: {   children:() => { return __sveltets_2_any(0); },"primary":true,"disabled":!newName.trim(),"onclick":create,}});  Button}
           }
        }else{
           { const $$_metIuneM2C = __sveltets_2_ensureComponent(MenuItem); new $$_metIuneM2C({ target: __sveltets_2_any(), props: {      "icon":`plus`,"label":`New Branch…`,"onclick":() => (creating = true),}});}
        }
         { const $$_tsiLhcnarB2C = __sveltets_2_ensureComponent(BranchList); const $$_tsiLhcnarB2 = new $$_tsiLhcnarB2C({ target: __sveltets_2_any(), props: {    filter,folded,"onpick":(branch, x, y) => (menu = { x, y, items: itemsOf(branch) }),}});/*Ωignore_startΩ*/() => filter = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_tsiLhcnarB2.$$bindings = 'filter';/*Ωignore_startΩ*/() => folded = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_tsiLhcnarB2.$$bindings = 'folded';}
       Popup}
    }
    if(menu){ { const $$_uneMtxetnoC1C = __sveltets_2_ensureComponent(ContextMenu); new $$_uneMtxetnoC1C({ target: __sveltets_2_any(), props: {   ...menu,"onClose":() => (menu = null),}});}}
    if(branchingFrom !== null){
      const from = $derived(branchingFrom);
       { const $$_golaiDtpmorP1C = __sveltets_2_ensureComponent(PromptDialog); new $$_golaiDtpmorP1C({ target: __sveltets_2_any(), props: {           "title":`New branch`,"label":`Created at ${from}, and checked out.`,"confirmLabel":`Create and switch`,"onConfirm":(name) => closing(() => app.createBranch(name, true, from))(),"onClose":() => (branchingFrom = null),}});}
    }
   }
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const BranchWidget__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type BranchWidget__SvelteComponent_ = ReturnType<typeof BranchWidget__SvelteComponent_>;
/*Ωignore_endΩ*/export default BranchWidget__SvelteComponent_;