/** What Codex offers: its models, and the MCP servers that it is set up with. */
import { type ChatModel, isChatEffort, isChatModel, type McpServerInfo } from '../../shared/chats.ts';
import { type Fields, fieldsOf, textIn } from '../agents/agent-files.ts';
import { mcpError, parseMcpTools } from './mcp-servers.ts';

const recordsIn = ({ data }: Fields): Fields[] | null =>
  Array.isArray(data) ? data.map((entry) => fieldsOf(entry) ?? {}) : null;

/** The one that Codex takes by itself comes first. */
export function readModels(answer: Fields): ChatModel[] {
  const models = (recordsIn(answer) ?? []).flatMap((row) => {
    const value = row['model'] ?? row['id'];
    if (!isChatModel(value) || row['hidden'] === true) return [];
    const { supportedReasoningEfforts: efforts, displayName, description, isDefault } = row;
    const model: ChatModel = {
      engine: 'codex',
      value,
      label: textIn(displayName) || value,
      description: textIn(description) ?? '',
      efforts: (Array.isArray(efforts) ? efforts : [])
        .map((effort) => fieldsOf(effort)?.['reasoningEffort'])
        .filter(isChatEffort),
    };
    return [{ model, isDefault: isDefault === true }];
  });
  return models.sort((a, b) => Number(b.isDefault) - Number(a.isDefault)).map(({ model }) => model);
}

/** The servers in Codex's settings, by name, and whether each is switched on. */
export const serversSetUp = ({ config }: Fields): Map<string, boolean> =>
  new Map(
    Object.entries(fieldsOf(fieldsOf(config)?.['mcp_servers']) ?? {}).map(([name, server]) => [
      name,
      fieldsOf(server)?.['enabled'] !== false,
    ]),
  );

/** One of which nothing is known yet but how it is set up. */
export const waitingServer = (name: string, isOn: boolean): McpServerInfo => ({
  name,
  status: isOn ? 'pending' : 'disabled',
  tools: [],
  scope: null,
  error: null,
});

/** Null for what is no answer. */
export function readServers(answer: Fields, setUp: ReadonlyMap<string, boolean>): McpServerInfo[] | null {
  const rows = recordsIn(answer);
  return (
    rows &&
    rows.flatMap(({ name, tools, toolsError, authStatus }) => {
      if (typeof name !== 'string') return [];
      // It has no tools and no error, as one that works.
      if (setUp.get(name) === false) return waitingServer(name, false);
      const error = mcpError(toolsError);
      const definitions = Object.entries(fieldsOf(tools) ?? {}).map(([key, tool]) => ({
        name: key,
        ...fieldsOf(tool),
      }));
      return [
        {
          name,
          // One that is closed could not start, either.
          status: authStatus === 'notLoggedIn' ? 'needs-auth' : error === null ? 'connected' : 'failed',
          tools: parseMcpTools(definitions),
          scope: null,
          error,
        },
      ];
    })
  );
}
