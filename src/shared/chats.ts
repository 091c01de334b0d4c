import type { Outcome } from './outcome.ts';

/** The agent that carries a chat. */
export type ChatEngine = 'claude' | 'codex';

const CHAT_MODES = ['default', 'acceptEdits', 'plan', 'auto'] as const;
export const CHAT_EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra'] as const;
export type ChatMode = (typeof CHAT_MODES)[number];
export type ChatEffort = (typeof CHAT_EFFORTS)[number];

const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

const isText = (value: unknown): value is string => typeof value === 'string';
/** The name of a chat's folder, too: only small letters, for not every disk tells them from capitals. */
export const isChatId = (value: unknown): value is string => isText(value) && UUID.test(value);
export const isSessionId = (value: unknown): value is string => isText(value) && UUID.test(value.toLowerCase());
export const isChatEngine = (value: unknown): value is ChatEngine => value === 'claude' || value === 'codex';
export const isChatMode = (value: unknown): value is ChatMode => CHAT_MODES.some((mode) => mode === value);
export const isChatEffort = (value: unknown): value is ChatEffort => CHAT_EFFORTS.some((effort) => effort === value);
/** It becomes an argument of the agent's program, and must not pass for one of its options. */
export const isChatModel = (value: unknown): value is string =>
  isText(value) && /^[a-z][a-z0-9._-]{0,79}(?:\[1m\])?$/i.test(value) && value !== 'default';

export const MAX_CHAT_FOLDERS = 12;
export const MAX_CHAT_IMAGES = 10;
/** The length of 5 MB once encoded: agents refuse larger pictures. */
export const MAX_CHAT_IMAGE_BASE64 = Math.floor((5 * 1024 * 1024 * 4) / 3);
export const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'] as const;

/** How a message is to be sent; an empty session begins a new conversation. */
export type ChatSendOptions = {
  /** Of the message, a UUID: its agent writes it down with it. */
  id?: string;
  session: string;
  model: string | null;
  effort: ChatEffort | null;
  mode: ChatMode;
  folders: string[];
  /** Also if that ends what the agent runs in the background. */
  anyway?: boolean;
};

/**
 * `isHanded`: nobody knows whether the agent has the message all the same.
 * `ends` is what the agent runs in the background and would lose with these folders, which only a new
 * start takes away.
 */
export type ChatSent = Outcome<{ session?: string; isHanded?: boolean; ends?: { jobs: string[]; folders: string[] } }>;

export type ChatImage = { mediaType: (typeof IMAGE_TYPES)[number]; data: string };

export type ChatModel = {
  engine: ChatEngine;
  value: string | null; // null: the agent's own default
  label: string;
  description: string;
  efforts: string[];
};

export type McpToolInfo = { name: string; description: string | null; readOnly: boolean; destructive: boolean };
export const MCP_STATUSES = ['connected', 'pending', 'failed', 'needs-auth', 'disabled'] as const;
export type McpServerInfo = {
  name: string;
  status: (typeof MCP_STATUSES)[number];
  tools: McpToolInfo[];
  scope: string | null;
  error: string | null;
};
/** `at` is when the servers were read; 0 while nobody could tell. */
export type ChatCatalog = { models: ChatModel[]; servers: McpServerInfo[]; at: number };
const MCP_ACTIONS = ['enable', 'disable', 'reconnect', 'signIn'] as const;
export type McpAction = (typeof MCP_ACTIONS)[number];
export const isMcpAction = (value: unknown): value is McpAction => MCP_ACTIONS.some((action) => action === value);
export type McpOutcome = Outcome<{ servers?: McpServerInfo[]; signingIn?: boolean }>;

/** How long (ms) after its turn an agent has surely written down what it was asked, if it ever does. */
export const WRITTEN_MS = 10_000;

export type ChatEvent =
  | { kind: 'session'; session: string; model: string | null; mode: string | null }
  | { kind: 'thinking' }
  | { kind: 'delta' | 'text'; message: string; index: number; text: string }
  | { kind: 'tool'; id: string; name: string; input: Record<string, unknown> }
  /** `declined`: somebody said no, so it was never begun. */
  | { kind: 'result'; id: string; output: string; error: boolean; declined?: boolean }
  /**
   * `id` is the one that it was sent with; `coming`: its agent has not written it down yet, and may never get it. What the
   * agent only notes there has no text.
   */
  | { kind: 'user'; text: string; images: number; id?: string; coming?: boolean }
  | {
      kind: 'permission';
      request: string;
      tool: string;
      input: Record<string, unknown>;
      description: string | null;
      acceptEdits: boolean;
      /** Of the files that it is to write, those of which the path does not say all. */
      places: WrittenPlace[];
      /** Of a skill: what it may say. */
      skill?: SkillFile[];
    }
  /** Somebody else has answered, a hook of the person's for one: nobody waits for them any more. */
  | { kind: 'withdrawn'; request: string }
  | { kind: 'done'; error: string | null; stopped: boolean }
  | { kind: 'title'; title: string }
  /** What the agent runs in the background from now on. */
  | { kind: 'jobs'; jobs: ChatJob[] }
  /** Why nothing happens yet: true until the agent goes on. */
  | { kind: 'delay'; reason: string }
  | { kind: 'exit'; error: string | null };

const ENDS_DELAY = new Set<ChatEvent['kind']>(['thinking', 'delta', 'text', 'tool', 'delay', 'done', 'exit']);
/** After it, no reason for a delay that was told before holds any more. */
export const endsDelay = ({ kind }: ChatEvent): boolean => ENDS_DELAY.has(kind);

/** A command, or whatever else its agent runs in the background; `id` is the agent's own. */
export interface ChatJob {
  id: string;
  name: string;
}

export interface SkillFile {
  path: string;
  text: string;
}

export interface WrittenPlace {
  path: string;
  /** Something is there already. */
  isTaken: boolean;
  /** Another place, to which a link on the way leads. */
  leadsTo: string | null;
}

export type PermissionAnswer = {
  allow: boolean;
  input?: Record<string, unknown>;
  message?: string;
  acceptEdits?: true;
};

export type CodexThread = { chatId: string | null; session: string; title: string | null };
