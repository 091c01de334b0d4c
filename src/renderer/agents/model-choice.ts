/** Which models an agent can be given, how hard it can think, and how that stands in menus. */
import { type ChatEffort, type ChatEngine, type ChatModel, isChatEffort } from '../../shared/chats.ts';

export const EFFORT_LABELS: Record<ChatEffort, string> = {
  none: 'None',
  minimal: 'Minimal',
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'Extra',
  max: 'Max',
  ultra: 'Ultra',
};

/** The names that Claude Code takes whatever models there are. */
const ALIASES: readonly ChatModel[] = [
  { value: null, label: 'Default' },
  { value: 'opus', label: 'Opus' },
  { value: 'sonnet', label: 'Sonnet' },
  { value: 'haiku', label: 'Haiku' },
].map((alias) => ({ engine: 'claude', description: '', efforts: [], ...alias }));

/** How many models of Codex one sees before asking for more. */
const CODEX_SHOWN = 3;

const GROUPS: readonly { engine: ChatEngine; title: string }[] = [
  { engine: 'claude', title: 'Claude' },
  { engine: 'codex', title: 'GPT' },
];

/** What the agents that are here offer, as far as they have said so. */
export function choicesOf(models: readonly ChatModel[], isHere = (_: ChatEngine) => true): readonly ChatModel[] {
  const known = models.some(({ engine }) => engine === 'claude') ? models : [...ALIASES, ...models];
  return known.filter(({ engine }) => isHere(engine));
}

export const nameOf = ({ value, label }: ChatModel): string => (value === null ? 'Default' : label);

/** The one that a chat talks to; undefined for one that nobody offers any more. */
export function currentModel(
  models: readonly ChatModel[],
  engine: ChatEngine,
  value: string | null,
): ChatModel | undefined {
  const own = models.filter((model) => model.engine === engine);
  // Codex has no entry for its default, which is its first.
  return own.find((model) => model.value === value) ?? (engine === 'codex' && value === null ? own[0] : undefined);
}

/** What "/model haiku" means. Typed to the agent it would change the model alone, and not what the menu shows. */
export function modelInCommand(
  text: string,
  models: readonly ChatModel[],
  engine: ChatEngine,
): ChatModel | undefined {
  const name = /^\/model\s+(\S+)$/i.exec(text.trim())?.[1]?.toLowerCase();
  return models.find((model) => model.engine === engine && (model.value ?? 'default') === name);
}

interface ModelGroup {
  engine: ChatEngine;
  title: string;
  models: readonly ChatModel[];
  /** Those that one sees without asking for more. */
  usual: readonly ChatModel[];
}

export function modelGroups(models: readonly ChatModel[]): ModelGroup[] {
  return GROUPS.flatMap(({ engine, title }) => {
    const own = models.filter((model) => model.engine === engine);
    if (own.length === 0) return [];
    const usual =
      engine === 'codex' ? own.slice(0, CODEX_SHOWN) : own.filter(({ value }) => !value?.startsWith('claude-'));
    return [{ engine, title, models: own, usual }];
  });
}

export const effortsOf = (model: ChatModel | undefined): ChatEffort[] => (model?.efforts ?? []).filter(isChatEffort);
