import { randomUUID } from 'node:crypto';
import type { DeviceInfo } from '../../shared/devices.ts';
import { isHeld } from '../../shared/flow-room.ts';
import { withHostOf } from '../../shared/host-line.ts';
import { DEFAULT_LOG_LINES, MAX_LOG_LINES } from '../../shared/mcp/limits.ts';
import { numberArg, stringArg, type ToolResult, toolText } from '../../shared/mcp/protocol.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { FlowDetail, ProxyRule, RuleAction, SendRequest } from '../../shared/proxy.ts';
import type { Devices } from '../devices/devices.ts';
import { ownerOf } from '../folder/repository-of.ts';
import type { FlowQuery } from '../proxy/flow-book.ts';
import { projectOf, type ProxyService } from '../proxy/proxy-service.ts';
import { type Confirm, excerpt, reasonQuote } from './ask-developer.ts';
import { chooseDevice } from './choices.ts';
import {
  actionArg,
  bodyArg,
  headersArg,
  isRefused,
  jsonHeaders,
  NO_SCRIPTS,
  patternArg,
  resumeArg,
} from './proxy-arguments.ts';
import { actionText, detailText, flowLine, ruleLine, statusLines } from './proxy-texts.ts';
import type { McpCaller } from './mcp-bridge.ts';
import { type Args, inOpenFolder, type ReachHost, reachOf, refuse, type Tools, waitOf } from './tool.ts';

export interface ProxyToolsHost extends ReachHost {
  devices: Pick<Devices, 'getDevices' | 'getSelectedDeviceId'>;
  proxy: ProxyService;
  confirm: Confirm;
  /** Shows the proxy's view; false without a window. */
  openProxy(): boolean;
}

type ProxyToolName =
  | 'list_requests'
  | 'read_request'
  | 'start_proxy'
  | 'stop_proxy'
  | 'list_rules'
  | 'mock_response'
  | 'add_rule'
  | 'edit_rule'
  | 'remove_rule'
  | 'replay_request'
  | 'send_request'
  | 'resume_request';

/** So that the developer sees whose rule it is. */
const AGENT_PREFIX = 'Agent: ';
/** As long as the agent gives it none. */
const ownName = ({ action, url }: Pick<ProxyRule, 'action' | 'url'>) => `${AGENT_PREFIX}${actionText(action)} ${url}`;
const DEFAULT_BODY_CHARS = 4_000;
const MAX_BODY_CHARS = 100_000;
const MIN_BODY_CHARS = 100;
const ANSWER_WAIT_SECONDS = 15;
/** They describe the recorded body, not the one that an agent writes. */
const OF_THE_RECORDED_BODY = /^(content-length|content-encoding|transfer-encoding|connection)$/i;
const ACTION_FIELDS = ['action', 'status', 'headers', 'body', 'target_url', 'on_request', 'on_response'].concat([
  'ms',
  'down_kbps',
  'up_kbps',
  'request_headers',
]);

const EDITED_FIELDS = ['method', 'new_url', 'status', 'headers', 'body'];

const NEEDS_ID = "Pass id: a request's number from list_requests.";

export function proxyTools(host: ProxyToolsHost): Tools<ProxyToolName> {
  const { proxy, workspace, openProxy } = host;
  const here = inOpenFolder(workspace);
  const mostOf = (args: Args) =>
    Math.max(MIN_BODY_CHARS, numberArg(args, 'max_chars', DEFAULT_BODY_CHARS, MAX_BODY_CHARS));
  const idOf = (args: Args) => (Number.isInteger(args['id']) ? (args['id'] as number) : null);

  /** Null: it is gone, or none of this agent's business. */
  async function detailFor(caller: McpCaller, id: number): Promise<FlowDetail | null> {
    const [own, detail] = await Promise.all([reachOf(host, caller), proxy.detail(id)]);
    return own === undefined || detail?.summary.repository === own ? detail : null;
  }

  /** Carries out a change of the rules as they are at that moment; answers its sentence, or why there was none. */
  const changeRules =
    (folder: string) =>
    async (
      change: (rules: readonly ProxyRule[]) => { rules: ProxyRule[]; said: string } | { error: string },
      failed: string,
    ): Promise<ToolResult> => {
      let told = { error: '' } as { said: string } | { error: string };
      const saved = await proxy.changeSettings(folder, (now) => {
        const changed = (told = change(now.rules));
        return 'rules' in changed ? { ...now, rules: changed.rules } : now;
      });
      if ('error' in told) return refuse(told.error);
      return saved.ok ? toolText(told.said) : refuse(`${failed}${saved.error || 'Proxy refused it.'}`);
    };

  function find(rules: readonly ProxyRule[], args: Args): ProxyRule | { error: string } {
    const id = stringArg(args, 'id');
    if (!id) return { error: "Pass id: a rule's id from list_rules." };
    const rule = rules.find((one) => one.id === id);
    if (!rule) return { error: `No rule ${id}. Call list_rules for their ids.` };
    return rule.action.type === 'script' ? { error: NO_SCRIPTS } : rule;
  }

  async function addRule(folder: string, args: Args, base?: RuleAction): Promise<ToolResult> {
    const url = patternArg(args);
    if (!url) return refuse('Pass url: the requests to match, with * as a wildcard, such as */api/login*.');
    const action = actionArg(args, base);
    if (isRefused(action)) return refuse(action.error);
    const name = stringArg(args, 'name') ?? ownName({ action, url });
    const rule: ProxyRule = {
      id: `agent-${randomUUID().slice(0, 8)}`,
      name: name.startsWith(AGENT_PREFIX) ? name : AGENT_PREFIX + name,
      enabled: args['enabled'] !== false,
      method: stringArg(args, 'method')?.toUpperCase() ?? null,
      url,
      regex: args['regex'] === true,
      action,
    };
    const applies = proxy.getStatus().running
      ? 'It applies to the next matching request.'
      : 'It applies once Proxy runs: call start_proxy.';
    const said = [`Added rule ${rule.id}:`, ruleLine(rule), applies];
    said.push(`Call remove_rule with ${rule.id} when it is no longer needed.`);
    const added = await changeRules(folder)(
      (rules) => ({ rules: [...rules, rule], said: said.join('\n') }),
      'The rule was not saved: ',
    );
    if (!added.isError) openProxy();
    return added;
  }

  async function sent(result: Outcome<{ id: number }>, args: Args): Promise<ToolResult> {
    if (!result.ok) {
      const error = (result.error || 'The request could not be sent.').replace(/[^.!?]$/, '$&.');
      return refuse(proxy.getStatus().running ? error : `${error} Proxy is not running: call start_proxy first.`);
    }
    const { id } = result;
    const deadline = performance.now() + waitOf(args, ANSWER_WAIT_SECONDS);
    for (;;) {
      const { version } = proxy.flows;
      const detail = await proxy.detail(id);
      const { state, paused } = detail?.summary ?? {};
      // Whoever is told to let it go may do so at once: the list that is asked then has to know of it.
      const row = proxy.flows.get(id);
      if (detail && (paused ? isHeld(detail.summary) && row && isHeld(row) : state !== 'pending')) {
        const text = detailText(detail, mostOf(args));
        const held = `Held at a breakpoint. Call resume_request with ${id} to let it go.`;
        return toolText(paused ? `${text}\n\n${held}` : text);
      }
      const left = deadline - performance.now();
      if (!detail || left <= 0) break;
      await proxy.flows.waitForChange(version, left);
    }
    return toolText(`Sent as request ${id}; no answer yet. Call read_request with ${id} later.`);
  }

  return {
    async list_requests(args, caller) {
      const { flows } = proxy;
      const [wait, asked] = [waitOf(args), args['after']];
      const isNumber = typeof asked === 'number' && Number.isFinite(asked);
      const after = isNumber ? Math.max(0, Math.floor(asked)) : wait > 0 ? flows.list().last : 0;
      const [filter, search, method, client] = ['filter', 'search', 'method', 'device'].map((key) =>
        stringArg(args, key),
      );
      const own = await reachOf(host, caller);
      const query: FlowQuery = {
        ...(own !== undefined && { repository: own }),
        ...(after > 0 && { after }),
        ...(filter !== undefined && { filter }),
        ...(method !== undefined && { method }),
        ...(client !== undefined && { client }),
        ...(args['failed'] === true && { failed: true }),
      };
      if (wait > 0) await flows.waitFor(query, wait);
      if (search !== undefined) query.ids = new Set(await proxy.search(search));
      const { flows: found, last } = flows.list(query);
      const lines = numberArg(args, 'lines', DEFAULT_LOG_LINES, MAX_LOG_LINES);
      const shown = lines === 0 ? [] : found.slice(-lines);
      const criteria = [
        method?.toUpperCase(),
        query.failed && 'that failed',
        filter !== undefined && `with "${filter}" in the URL`,
        search !== undefined && `containing "${search}"`,
        client !== undefined && `from ${client}`,
        after > 0 && `after ${after}`,
      ].filter(Boolean);
      const which = criteria.length > 0 ? ` ${criteria.join(', ')}` : '';
      const requests = found.length === 1 ? 'request' : 'requests';
      const text = [...statusLines(proxy.getStatus()), ''];
      if (last === 0) return toolText([...text, 'No requests recorded.'].join('\n'));
      if (found.length === 0) text.push(`No requests${which}.`);
      else if (shown.length === found.length) text.push(`${found.length} ${requests}${which}, oldest first:`);
      else text.push(`The last ${shown.length} of ${found.length} ${requests}${which}, oldest first:`);
      text.push(...shown.map(flowLine), '');
      text.push(
        `The newest is ${last}. Call read_request with an id for headers and bodies, or pass after: ${last} to list only newer requests.`,
      );
      return toolText(text.join('\n'));
    },

    async read_request(args, caller) {
      const id = idOf(args);
      if (id === null) return refuse(NEEDS_ID);
      const detail = await detailFor(caller, id);
      if (!detail) return refuse(`Proxy has no request ${id}: it was cleared, or is too old to be kept.`);
      return toolText(detailText(detail, mostOf(args)));
    },

    start_proxy: here(async (args, { gone }) => {
      const devices = await host.devices.getDevices();
      const chosen = chooseDevice(devices, host.devices.getSelectedDeviceId(), stringArg(args, 'device'));
      return 'error' in chosen ? refuse(chosen.error) : start(host, chosen.device, stringArg(args, 'reason'), gone);
    }),

    stop_proxy: here(async () => {
      if (!proxy.getStatus().running) return toolText('Proxy is not running.');
      const status = await proxy.stop();
      if (status.running) return refuse(statusLines(status).join('\n'));
      // One that is away could not be put back yet.
      const devices = status.error ?? "The devices' proxy settings are back as they were.";
      return toolText(`Proxy stopped. ${devices} Its requests are still in list_requests.`);
    }),

    async list_rules(_, caller) {
      const { rootPath } = workspace;
      const own = await reachOf(host, caller);
      // A part of a repository that is open by itself has rules of its own.
      const isOpen = own === undefined || own === (await ownerOf(rootPath));
      // Nor has one that only says to be a worktree those of the repository it names.
      const isOwn = isOpen || (await projectOf(own)) === own;
      const { rules } = isOwn ? await proxy.settings(isOpen ? rootPath : own) : { rules: [] };
      if (rules.length === 0)
        return toolText('Proxy has no rules for this project. Call mock_response or add_rule to make one.');
      return toolText(
        ["The proxy's rules for this project, applied in this order:", ...rules.map(ruleLine)].join('\n'),
      );
    },

    mock_response: here(async (args, caller, folder) => {
      const asked = { ...args, action: 'mock' };
      const from = args['from_request'];
      if (from === undefined || from === null) return addRule(folder, asked);
      if (!Number.isInteger(from)) return refuse('from_request is a request id from list_requests.');
      const detail = await detailFor(caller, from as number);
      if (!detail) return refuse(`Proxy has no request ${from}.`);
      const { summary, response } = detail;
      if (response?.truncated && (args['body'] ?? null) === null) {
        return refuse(
          `Only the start of request ${from}'s response was kept. Pass the body that the rule answers with.`,
        );
      }
      const base: RuleAction = {
        type: 'mock',
        status: summary.status ?? 200,
        headers: (response?.headers ?? [])
          .filter(([name]) => !OF_THE_RECORDED_BODY.test(name))
          .map(([name, value]) => ({ name, value })),
        body: response?.text ?? '',
      };
      const url = patternArg(args) ?? summary.url.split('?', 1)[0]!;
      return addRule(folder, { ...asked, url, method: stringArg(args, 'method') ?? summary.method }, base);
    }),

    add_rule: here((args, _, folder) => addRule(folder, args)),

    edit_rule: here((args, _, folder) =>
      changeRules(folder)((rules) => {
        const old = find(rules, args);
        if ('error' in old) return old;
        const isNew = ACTION_FIELDS.some((field) => args[field] !== undefined);
        const action = isNew ? actionArg(args, old.action) : old.action;
        if (isRefused(action)) return action;
        const { method, name, enabled, regex } = args;
        const url = patternArg(args) ?? old.url;
        const rule: ProxyRule = {
          ...old,
          action,
          method: method === undefined ? old.method : (stringArg(args, 'method')?.toUpperCase() ?? null),
          name: typeof name === 'string' ? name : old.name === ownName(old) ? ownName({ action, url }) : old.name,
          enabled: typeof enabled === 'boolean' ? enabled : old.enabled,
          regex: typeof regex === 'boolean' ? regex : old.regex,
          url,
        };
        return {
          rules: rules.map((one) => (one === old ? rule : one)),
          said: `Changed rule ${rule.id}:\n${ruleLine(rule)}`,
        };
      }, 'The rule was not saved: '),
    ),

    remove_rule: here((args, _, folder) =>
      changeRules(folder)((rules) => {
        const old = find(rules, args);
        if ('error' in old) return old;
        return { rules: rules.filter((one) => one !== old), said: `Removed rule ${old.id} (${old.name}).` };
      }, 'The rule was not removed: '),
    ),

    async replay_request(args, caller) {
      const id = idOf(args);
      if (id === null) return refuse(NEEDS_ID);
      const changes = ['method', 'new_url', 'headers', 'body'].some((key) => args[key] != null);
      const detail = await detailFor(caller, id);
      const own = await reachOf(host, caller);
      if (detail && !changes) return sent(await proxy.replay(id, own), args);
      if (!detail) return refuse(`Proxy has no request ${id}.`);
      const passed = headersArg(args['headers']);
      if (isRefused(passed)) return refuse(passed.error);
      const { summary, request } = detail;
      const body = bodyArg(args['body']);
      const url = stringArg(args, 'new_url') ?? summary.url;
      // How long it is may be another now.
      const replaced = new Set(['content-length', ...passed.map(([name]) => name.toLowerCase())]);
      if (body !== null) replaced.add('content-encoding');
      const recorded = withHostOf(request.headers, summary.remote ?? summary.url, url);
      const again: SendRequest = {
        method: (stringArg(args, 'method') ?? summary.method).toUpperCase(),
        url,
        headers: jsonHeaders(
          [...recorded.filter(([name]) => !replaced.has(name.toLowerCase())), ...passed],
          args['body'],
        ),
        body,
        // A body that is left alone goes on byte for byte, also one that is no text.
        ...(body === null && { bodyOf: id }),
      };
      return sent(await proxy.send(again, own), args);
    },

    async send_request(args, caller) {
      const url = stringArg(args, 'url');
      if (!url) return refuse('Pass url: the whole URL, such as https://api.example.com/items.');
      const passed = headersArg(args['headers']);
      if (isRefused(passed)) return refuse(passed.error);
      const method = (stringArg(args, 'method') ?? 'GET').toUpperCase();
      const { body } = args;
      const request = { method, url, headers: jsonHeaders(passed, body), body: bodyArg(body) };
      return sent(await proxy.send(request, await reachOf(host, caller)), args);
    },

    async resume_request(args, caller) {
      const own = await reachOf(host, caller);
      const { flows } = proxy.flows.list(own === undefined ? {} : { repository: own });
      const held = flows.filter(isHeld);
      const { id, action: how = 'continue' } = args;
      // What has gone on cannot be called back.
      if (how === 'continue' && EDITED_FIELDS.some((field) => args[field] != null)) {
        return refuse('Pass action "edit" to change what is held. Nothing was let go.');
      }
      if (id === undefined || id === null) {
        if (how !== 'continue') return refuse(`Pass id: which request to ${how === 'abort' ? 'cut off' : 'change'}.`);
        if (held.length === 0) return toolText('No request is held.');
        await Promise.all(held.map((flow) => proxy.resume(flow.id, { type: 'continue' })));
        const one = held.length === 1;
        return toolText(`Let ${held.length} held ${one ? 'request go on as it was' : 'requests go on as they were'}.`);
      }
      const flow = held.find((one) => one.id === id);
      if (!flow) {
        const others = held.length > 0 ? `Held: ${held.map((one) => one.id).join(', ')}.` : 'None is.';
        return refuse(`Request ${String(id)} is not held at a breakpoint. ${others}`);
      }
      const action = resumeArg(args, flow, await proxy.detail(flow.id));
      if (isRefused(action)) return refuse(action.error);
      const resumed = await proxy.resume(flow.id, action);
      if (!resumed.ok) return refuse(resumed.error || 'That request is no longer held.');
      const what = {
        abort: 'cut off',
        continue: 'let go as it was',
        request: 'let go with the request changed',
        response: 'let go with the response changed',
      }[action.type];
      return toolText(`Request ${flow.id} ${what}. Call read_request with ${flow.id} for what came of it.`);
    },
  };
}

async function start(
  { proxy, confirm, openProxy }: ProxyToolsHost,
  device: DeviceInfo,
  reason: string | undefined,
  gone: AbortSignal,
): Promise<ToolResult> {
  const { id, name, state, physical, providerId } = device;
  if (state !== 'online')
    return refuse(`${name} is not running. Call run_app to start it and the app, then start_proxy.`);
  const isAndroid = providerId === 'android';
  if (physical && !isAndroid) return refuse(`Proxy records Android devices and simulators. ${name} is neither.`);
  const now = proxy.getStatus();
  if (now.running && now.targets.some(({ deviceId }) => deviceId === id)) {
    openProxy();
    return toolText([`Proxy already records ${name}.`, ...statusLines(now)].join('\n'));
  }
  const what = isAndroid
    ? `${excerpt(name, 60)}'s proxy setting is pointed at Tarvik, which records its requests,`
    : "A simulator goes through the Mac's proxy, so the Mac's proxy setting is pointed at Tarvik,";
  const agreed = await confirm(
    {
      message: `An agent wants to record ${excerpt(name, 60)}'s network traffic in Proxy`,
      detail: `${what} until Proxy stops. Then it is put back as it was.`,
      quotes: reason ? [reasonQuote(reason)] : [],
      yes: 'Start Proxy',
      no: 'Cancel',
    },
    gone,
  );
  if (!agreed) return toolText('The developer said no. Proxy was not started; do not ask again unless they want it.');
  // The question may have stood for a while.
  const { running, targets } = proxy.getStatus();
  const status = running
    ? await proxy.setTargets([...targets.map(({ deviceId }) => deviceId), id])
    : await proxy.start([id]);
  openProxy();
  const target = status.targets.find(({ deviceId }) => deviceId === id);
  const lines = statusLines(status);
  if (!status.running || !target || target.error) return refuse(lines.join('\n'));
  const hint =
    'New requests from the app show in list_requests. Rows marked "HTTPS not decrypted" are from a device or app that does not trust the proxy\'s certificate: Set up in Proxy says what is missing.';
  return toolText([...lines, '', hint].join('\n'));
}
