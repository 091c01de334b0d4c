import { expect, test } from 'vitest';
import { loadSharp } from './load-sharp.ts';

test('shells and builds hear nothing of the picture library', async () => {
  expect(await loadSharp()).toBeTypeOf('function');
  expect(process.env.VIPSHOME).toBeUndefined();
});
