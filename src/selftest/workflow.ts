import { Broken, type SelfTest, type Stage } from './selftest.ts';

/** A stage that goes its own way to its end: when it fails itself, the next one runs all the same. */
export function workflow(name: string, run: (test: SelfTest) => Promise<Record<string, unknown>>): Stage {
  return {
    needs: ['folder'],
    async run(test) {
      try {
        return await run(test);
      } catch (error) {
        if (error instanceof Broken) throw error;
        test.problems.push(`${name}: the stage itself failed: ${error instanceof Error ? error.message : error}`);
        return {};
      }
    },
  };
}
