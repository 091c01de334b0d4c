///<reference types="svelte" />
;
  import type { AgentToolsStatus } from '../../shared/agent-sessions.ts';
  import { agentById } from '../../shared/agents.ts';
  import Button from '../components/Button.svelte';
  import Checkbox from '../components/Checkbox.svelte';
  import Empty from '../components/Empty.svelte';
  import Failure from '../components/Failure.svelte';
  import Icon from '../components/Icon.svelte';
  import { answered } from '../failure.ts';
  import Setting from './Setting.svelte';
function $$render() {


  const STATES = {
    connected: { text: 'Connected', action: 'Disconnect' },
    outdated: { text: 'Points to another Tarvik', action: 'Update' },
    off: { text: 'Not connected', action: 'Connect' },
    unavailable: { text: 'Not installed', action: null },
  };

  let agents = $state.raw<AgentToolsStatus[] | null>(null);
  let opensAgent = $state(true);
  let busy = $state<string | null>(null);
  let failure = $state('');

  const read = async () => (agents = await tarvik.agents.toolsStatus());
  void read();
  void tarvik.agents.worktreeAgent().then((on) => (opensAgent = on));

  async function change({ agentId, state }: AgentToolsStatus) {
    busy = agentId;
    failure = '';
    const changed = await answered(() => tarvik.agents.setTools(agentId, state !== 'connected'));
    if (!changed.ok) failure = changed.error || 'That did not work.';
    await read().finally(() => (busy = null));
  }
;
async () => {


if(agents?.length === 0){
   { const $$_ytpmE0C = __sveltets_2_ensureComponent(Empty); new $$_ytpmE0C({ target: __sveltets_2_any(), props: {      "icon":`terminal`,"title":`No agents to connect`,"hint":`This version of Tarvik cannot give agents its tools yet.`,}});}
} else if (agents){
   { const $$_gnitteS0C = __sveltets_2_ensureComponent(Setting); new $$_gnitteS0C({ target: __sveltets_2_any(), props: { children:() => { return __sveltets_2_any(0); },"title":`Tarvik tools`,}});
       for(let agent of __sveltets_2_ensureArray(agents)){agent.agentId;
      const { text, action } = $derived(STATES[agent.state]);
       { svelteHTML.createElement("div", { "class":`agent`,});
         { const $$_nocI2C = __sveltets_2_ensureComponent(Icon); new $$_nocI2C({ target: __sveltets_2_any(), props: {    "name":agentById(agent.agentId)?.icon ?? 'terminal',"size":16,}});}
         { svelteHTML.createElement("span", { "class":`name`,});agent.name; }
         { svelteHTML.createElement("span", { "class":`state`,});text; }
        if(action){
           { const $$_nottuB2C = __sveltets_2_ensureComponent(Button); new $$_nottuB2C({ target: __sveltets_2_any(), props: {       children:() => { return __sveltets_2_any(0); },"size":`small`,"busy":busy === agent.agentId,"disabled":busy !== null,"onclick":() => change(agent),}});
            action;
           Button}
        }
       }
    }
    if(failure){ { const $$_eruliaF1C = __sveltets_2_ensureComponent(Failure); new $$_eruliaF1C({ target: __sveltets_2_any(), props: {  "text":failure,}});}}
     { svelteHTML.createElement("p", { "class":`hint`,});                  }
     { svelteHTML.createElement("p", { "class":`hint`,});     }
   Setting}
   { const $$_gnitteS0C = __sveltets_2_ensureComponent(Setting); new $$_gnitteS0C({ target: __sveltets_2_any(), props: { children:() => { return __sveltets_2_any(0); },"title":`Worktrees`,}});
     { const $$_xobkcehC1C = __sveltets_2_ensureComponent(Checkbox); const $$_xobkcehC1 = new $$_xobkcehC1C({ target: __sveltets_2_any(), props: {    children:() => { return __sveltets_2_any(0); },checked:opensAgent,"onchange":() => tarvik.agents.setWorktreeAgent(opensAgent),}});/*Ωignore_startΩ*/() => opensAgent = __sveltets_2_any(null);/*Ωignore_endΩ*/$$_xobkcehC1.$$bindings = 'checked';
            
     Checkbox}
     { svelteHTML.createElement("p", { "class":`hint`,});            }
   Setting}
}


};
return { props: {} as Record<string, never>, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const AgentsPage__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type AgentsPage__SvelteComponent_ = ReturnType<typeof AgentsPage__SvelteComponent_>;
/*Ωignore_endΩ*/export default AgentsPage__SvelteComponent_;