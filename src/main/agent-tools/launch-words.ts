/** The model and effort that a developer named, as an agent repeats them, and as its program takes them. */
import { agentById } from '../../shared/agents.ts';

const EFFORTS: Record<string, string[]> = {
  claude: ['low', 'medium', 'high', 'xhigh', 'max'],
  codex: ['minimal', 'low', 'medium', 'high', 'xhigh'],
};
const ALL_EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max', 'minimal'];
const KNOWN_EFFORTS = ['none', ...ALL_EFFORTS, 'ultra'];
const SPOKEN_EFFORTS: Record<string, string> = {
  ...{ med: 'medium', normal: 'medium', maximum: 'max' },
  ...{ 'extra high': 'xhigh', 'extra-high': 'xhigh', 'x-high': 'xhigh', extra: 'xhigh', 'very high': 'xhigh' },
};
const FAMILIES = ['opus', 'sonnet', 'haiku', 'fable', 'mythos', 'opusplan', 'best'];
const SPOKEN_CLAUDE = /^(?:claude[ -]+)?([a-z]+)(?:[ -]*v?(\d+)(?:[ .-](\d+))?)?(\[1m\])?$/;
const MODEL = /^[a-z][a-z0-9._-]{0,79}(?:\[1m\])?$/;

type Launch = { model?: string; effort?: string };

const spoken = (text: string) => text.toLowerCase().replace(/\s+/g, ' ').trim();

export function readLaunch(
  given: string | undefined,
  model: string | undefined,
  effort: string | undefined,
): { agent?: string; launch: Launch } | { error: string } {
  const owner = model === undefined ? undefined : ownerOf(model);
  if (given !== undefined && owner !== undefined && given !== owner) {
    const name = agentById(given)?.name ?? given;
    return { error: `${model} is not one of ${name}'s models. Leave agent out, or pass agent: ${owner}.` };
  }
  const agent = given ?? owner;
  const launch: Launch = {};
  if (model !== undefined) {
    const id = modelOf(agent ?? 'claude', model);
    if (id === null) {
      return { error: `"${model}" is not a model name. Pass one such as opus, claude-opus-5-5 or gpt-5.5.` };
    }
    launch.model = id;
  }
  if (effort !== undefined) {
    const taken = (agent && EFFORTS[agent]) || ALL_EFFORTS;
    const level = effortOf(effort);
    if (level === null || !taken.includes(level)) {
      return { error: `effort is one of ${taken.join(', ')}, not "${effort}".` };
    }
    launch.effort = level;
  }
  return { ...(agent !== undefined && { agent }), launch };
}

function ownerOf(model: string): string | undefined {
  const text = spoken(model);
  if (/^(?:gpt|codex|o\d)/.test(text)) return 'codex';
  const family = SPOKEN_CLAUDE.exec(withLength(text))?.[1];
  return text.startsWith('claude') || (family !== undefined && FAMILIES.includes(family)) ? 'claude' : undefined;
}

/** "1m context", however it is said, becomes part of the model's name. */
const withLength = (text: string) => text.replace(/ ?(?:\(1m(?: context)?\)|\[1m\]|1m(?: context)?)$/, '[1m]');

function modelOf(agent: string, model: string): string | null {
  const text = withLength(spoken(model));
  const [, family, major, minor, length = ''] = SPOKEN_CLAUDE.exec(text) ?? [];
  if (agent === 'claude' && family !== undefined && FAMILIES.includes(family)) {
    if (major === undefined) return family + length;
    return ['claude', family, major, ...(minor === undefined ? [] : [minor])].join('-') + length;
  }
  let id = text.replaceAll(' ', '-');
  if (id.startsWith('claude-')) id = id.replaceAll('.', '-');
  return MODEL.test(id) && id !== 'default' ? id : null;
}

function effortOf(effort: string): string | null {
  const text = spoken(effort).replace(/ (?:effort|reasoning|thinking)$/, '');
  const level = SPOKEN_EFFORTS[text] ?? text;
  return KNOWN_EFFORTS.includes(level) ? level : null;
}
