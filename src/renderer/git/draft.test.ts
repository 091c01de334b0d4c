import '../state/testing.ts';
import { expect, test } from 'vitest';
import { Draft } from './draft.svelte.ts';

test('an amend is there again after a restart, until it was made', async () => {
  const draft = new Draft('/p');
  draft.amended = Promise.resolve('a');
  draft.message = 'Better';
  await new Promise((resolve) => setTimeout(resolve));
  const kept = new Draft('/p');
  expect([kept.message, await kept.amended]).toEqual(['Better', 'a']);
  draft.message = '';
  draft.amended = null;
  await new Promise((resolve) => setTimeout(resolve));
  expect(new Draft('/p').amended).toBeNull();
});
