import type { Outcome } from './outcome.ts';

/** The agent that carries a chat. */
export type ChatEngine = 'claude' | 'codex';

export const CHAT_MODES = ['default', 'acceptEdits', 'plan', 'auto'] as const;
export const CHAT_EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra'] as const;
export type ChatMode = (typeof CHAT_MODES)[number];
export type ChatEffort = (typeof CHAT_EFFORTS)[number];

/** How a message is to be sent; an empty session begins a new conversation. */
export type ChatSendOptions = {
  session: string;
  model: string | null;
  effort: ChatEffort | null;
  mode: ChatMode;
  folders: string[];
};

export type ChatImage = { mediaType: 'image/png' | 'image/jpeg' | 'image/gif' | 'image/webp'; data: string };

export type ChatModel = {
  engine: ChatEngine;
  value: string | null; // null: the agent's own default
  label: string;
  description: string;
  efforts: string[];
};

export type McpToolInfo = { name: string; description: string | null; readOnly: boolean; destructive: boolean };
export type McpServerInfo = {
  name: string;
  status: 'connected' | 'pending' | 'failed' | 'needs-auth' | 'disabled';
  tools: McpToolInfo[];
  scope: string | null;
  error: string | null;
};
export type ChatCatalog = { models: ChatModel[]; servers: McpServerInfo[]; at: number };
export type McpAction = 'enable' | 'disable' | 'reconnect' | 'signIn';
export type McpOutcome = Outcome<{ servers?: McpServerInfo[]; signingIn?: boolean }>;

export type ChatEvent =
  | { kind: 'session'; session: string; model: string | null; mode: string | null }
  | { kind: 'thinking' }
  | { kind: 'delta' | 'text'; message: string; index: number; text: string }
  | { kind: 'tool'; id: string; name: string; input: Record<string, unknown> }
  | { kind: 'result'; id: string; output: string; error: boolean }
  | { kind: 'user'; text: string; images: number }
  | {
      kind: 'permission';
      request: string;
      tool: string;
      input: Record<string, unknown>;
      description: string | null;
      acceptEdits: boolean;
    }
  | { kind: 'done'; error: string | null; stopped: boolean }
  | { kind: 'title'; title: string }
  | { kind: 'exit'; error: string | null };

export type PermissionAnswer = {
  allow: boolean;
  input?: Record<string, unknown>;
  message?: string;
  acceptEdits?: true;
};

export type CodexThread = { chatId: string | null; session: string; title: string | null };
