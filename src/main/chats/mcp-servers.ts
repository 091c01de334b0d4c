/** What agents tell of their MCP servers, as a chat lists it. */
import type { McpToolInfo } from '../../shared/chats.ts';
import { fieldsOf, textIn } from '../agents/agent-files.ts';
import { shortened } from './long-texts.ts';

const MAX_TOOLS = 300;

/** The tools of a server, as the protocol or an agent defines them. */
export function parseMcpTools(definitions: readonly unknown[]): McpToolInfo[] {
  const tools = new Map<string, McpToolInfo>();
  for (const definition of definitions) {
    const { name, description, annotations } = fieldsOf(definition) ?? {};
    if (typeof name !== 'string' || tools.has(name)) continue;
    if (tools.size === MAX_TOOLS) break;
    const notes = fieldsOf(annotations) ?? {};
    const line = textIn(description)?.split('\n', 1)[0]!.trim();
    tools.set(name, {
      name: shortened(name, 120),
      description: line === undefined ? null : shortened(line, 200),
      readOnly: notes['readOnly'] === true || notes['readOnlyHint'] === true,
      destructive: notes['destructive'] === true || notes['destructiveHint'] === true,
    });
  }
  return [...tools.values()];
}

/** Why a server does not work, in one line: what follows in braces is for machines. */
export function mcpError(error: unknown): string | null {
  if (typeof error !== 'string') return null;
  const words = error
    .split('\n', 1)[0]!
    .split(/[{[]/, 1)[0]!
    .replace(/[\s:]+$/, '')
    .trim();
  return shortened(words, 160) || 'It did not start.';
}
