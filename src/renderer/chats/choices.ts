/** How the agent of a chat is to go about it. */
import {
  type ChatEffort,
  type ChatEngine,
  type ChatMode,
  isChatEffort,
  isChatMode,
  isChatModel,
  MAX_CHAT_FOLDERS,
} from '../../shared/chats.ts';
import { isRecord, readJson, writeText } from '../state/storage.ts';

export interface ChatChoices {
  mode: ChatMode;
  /** Null is the agent's own default. */
  model: string | null;
  effort: ChatEffort | null;
  /** Given to the agent to read and work in. */
  folders: readonly string[];
}

export const DEFAULT_CHOICES: ChatChoices = {
  mode: 'default',
  model: null,
  effort: null,
  folders: [],
};

export const MODES: readonly { value: ChatMode; label: string; hint: string }[] = [
  { value: 'default', label: 'Ask first', hint: 'Asks before edits and commands' },
  { value: 'acceptEdits', label: 'Accept edits', hint: 'Edits, moves and deletes files without asking' },
  { value: 'plan', label: 'Plan', hint: 'Plans first, changes nothing' },
  { value: 'auto', label: 'Auto', hint: 'Decides what is safe to run' },
];

function parse(raw: unknown): ChatChoices {
  const stored = isRecord(raw) ? raw : {};
  const { mode, model, effort, folders } = stored;
  const paths = Array.isArray(folders) ? folders : [];
  return {
    mode: isChatMode(mode) ? mode : 'default',
    model: isChatModel(model) ? model : null,
    effort: isChatEffort(effort) ? effort : null,
    folders: paths
      .filter((path): path is string => typeof path === 'string' && path.startsWith('/'))
      .slice(0, MAX_CHAT_FOLDERS),
  };
}

const CHOICES_KEY = 'tarvik.chats.prefs';
const LAST_KEY = 'tarvik.chats.last';

export function readChoices(): Map<string, ChatChoices> {
  const stored = readJson(CHOICES_KEY);
  return new Map(Object.entries(isRecord(stored) ? stored : {}).map(([id, raw]) => [id, parse(raw)]));
}

export function writeChoices(chats: readonly { id: string; choices: ChatChoices }[]): void {
  writeText(CHOICES_KEY, JSON.stringify(Object.fromEntries(chats.map(({ id, choices }) => [id, choices]))));
}

/** A new chat begins as the person last wanted it, without the folders. Models belong to one agent. */
export function lastChoices(agent: string): ChatChoices {
  const last = readJson(LAST_KEY);
  const { mode, ...others } = parse(last);
  const isSame = isRecord(last) && last['engine'] === agent;
  return { ...DEFAULT_CHOICES, ...(isSame && others), mode, folders: [] };
}

export function rememberLast(engine: ChatEngine, { mode, model, effort }: ChatChoices): void {
  writeText(LAST_KEY, JSON.stringify({ engine, mode, model, effort }));
}
