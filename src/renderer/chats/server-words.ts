/** The servers of a chat in words. */
import type { McpServerInfo, McpToolInfo } from '../../shared/chats.ts';
import { counted } from '../../shared/words.ts';
import type { Tone } from '../components/tones.ts';

type Status = McpServerInfo['status'];

export const STATES: Record<Status, string> = {
  connected: 'Connected',
  pending: 'Connecting',
  failed: 'Failed',
  'needs-auth': 'Needs sign-in',
  disabled: 'Off',
};

export const TONES: Record<Status, Tone> = {
  connected: 'ok',
  pending: 'quiet',
  failed: 'danger',
  'needs-auth': 'warn',
  disabled: 'quiet',
};

/** Those that came with the person's account on the web. */
const WEB = 'claude.ai';

const SCOPES = new Map([
  ['user', 'User'],
  ['project', 'Project'],
  ['local', 'Local'],
  ['claudeai', WEB],
  ['dynamic', 'Session'],
  ['plugin', 'Plugin'],
  ['enterprise', 'Managed'],
  ['managed', 'Managed'],
]);

type Named = Pick<McpServerInfo, 'name' | 'scope'>;

export const titleOf = ({ name, scope }: Named): string =>
  scope === 'claudeai' && name.startsWith(`${WEB} `) ? name.slice(WEB.length + 1) : name;

export const scopeOf = ({ scope }: Pick<McpServerInfo, 'scope'>): string | null =>
  scope === null ? null : (SCOPES.get(scope) ?? scope);

/** What stands under its title. */
export function hintOf({ status, scope, tools }: Omit<McpServerInfo, 'name' | 'error'>): string {
  const count = tools.length === 0 ? 'No tools' : counted(tools.length, 'tool');
  return [scopeOf({ scope }), status === 'connected' ? count : STATES[status]].filter(Boolean).join(' · ');
}

export function toolsWith(tools: readonly McpToolInfo[], words: string): readonly McpToolInfo[] {
  const wanted = words.trim().toLowerCase();
  return tools.filter(({ name, description }) => `${name}\n${description ?? ''}`.toLowerCase().includes(wanted));
}
