import { expect, test } from 'vitest';
import type { ChatEngine, ChatModel } from '../../shared/chats.ts';
import { choicesOf, currentModel, modelGroups, modelInCommand, nameOf } from './model-choice.ts';

const model = (engine: ChatEngine, value: string | null): ChatModel => ({
  engine,
  value,
  label: `The ${value}`,
  description: '',
  efforts: [],
});
const CLAUDE = [null, 'opus', 'claude-opus-4-5'].map((value) => model('claude', value));
const GPT = ['gpt-5', 'gpt-5-mini', 'gpt-4', 'o3', 'o4'].map((value) => model('codex', value));

test('short names and the first models of Codex are shown at once, the others on demand', () => {
  const usual = modelGroups([...CLAUDE, ...GPT]).map(({ title, usual }) => [title, ...usual.map(({ value }) => value)]);
  expect(usual).toEqual([
    ['Claude', null, 'opus'],
    ['GPT', 'gpt-5', 'gpt-5-mini', 'gpt-4'],
  ]);
  const names = (models: readonly ChatModel[]) => modelGroups(models).map(({ usual }) => usual.map(nameOf));
  const always = ['Default', 'Opus', 'Sonnet', 'Haiku'];
  expect(names(choicesOf([]))).toEqual([always]);
  expect(names(choicesOf(GPT.slice(0, 1)))).toEqual([always, ['The gpt-5']]);
  expect(names(choicesOf(GPT.slice(0, 1), (engine) => engine === 'codex'))).toEqual([['The gpt-5']]);
});

test.each<[engine: ChatEngine, value: string | null, is: string | undefined]>([
  ['claude', null, 'Default'],
  ['claude', 'opus', 'The opus'],
  ['claude', 'gpt-5', undefined],
  ['codex', null, 'The gpt-5'],
  ['codex', 'gone', undefined],
])('a chat with %s on %s', (engine, value, is) => {
  const current = currentModel([...CLAUDE, ...GPT], engine, value);
  expect(current && nameOf(current)).toBe(is);
});

test.each([
  ['/model opus', 'opus'],
  [' /model  default ', null],
  ['/model gpt-5', undefined],
  ['/model', undefined],
  ['/model opus, please', undefined],
])('"%s" in a chat with Claude', (text, value) => {
  expect(modelInCommand(text, [...GPT, ...CLAUDE], 'claude')?.value).toBe(value);
});
