import type { Root } from './root.ts';

/** Draws one screen when the environment asks for it, and ends the program. */
export async function proveItself({ desktop }: Root): Promise<void> {
  const { TARVIK_SHOT } = process.env;
  if (TARVIK_SHOT === undefined || !desktop.window) return;
  const { PageDriver } = await import('../desktop/driver.ts');
  const { takeScreenshot } = await import('./selftest/screenshot.ts');
  const code = await takeScreenshot(new PageDriver(desktop.window), TARVIK_SHOT, process.env).then(
    () => 0,
    (error) => {
      console.error(`No screenshot: ${error.message}`);
      return 1;
    },
  );
  await desktop.exit(code);
}
