import { expect, test } from 'vitest';
import { squashMessage } from './squash-message.ts';

test('what was folded into one commit stays in its message, however often it is folded again', () => {
  const once = squashMessage(['Two', 'One\n\nWhy one.\n\nSigned-off-by: Ada']);
  expect(once).toBe('Two\n\n- One\n  Why one.\n  Signed-off-by: Ada');
  expect(squashMessage(['Three', once])).toBe('Three\n\n- Two\n- One\n  Why one.\n  Signed-off-by: Ada');
  expect(squashMessage([once, 'Base'])).toBe(`${once}\n- Base`);
  expect(squashMessage(['Two\n\nWhy two.', 'One'])).toBe('Two\n\nWhy two.\n\n- One');
  expect([squashMessage(['Only\n\nWhy.']), squashMessage([])]).toEqual(['Only\n\nWhy.', '']);
});
