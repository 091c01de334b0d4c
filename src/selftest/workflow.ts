import type { SelfTest, Stage } from './selftest.ts';

/** A stage that goes its own way to its end: when it fails itself, also in the page, the next one runs all the same. */
export function workflow(name: string, run: (test: SelfTest) => Promise<Record<string, unknown>>): Stage {
  return {
    needs: ['folder'],
    async run(test) {
      try {
        return await run(test);
      } catch (error) {
        test.fail(name, error);
        return {};
      }
    },
  };
}
