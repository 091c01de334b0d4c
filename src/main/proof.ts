import type { ToolName } from '../shared/mcp/tools.ts';
import type { Root } from './root.ts';

/** Tests the program or draws one of its screens when the environment asks for it; both end the program. */
export async function proveItself({
  agentLaunch,
  github: { branchPulls },
  desktop,
  endings,
  removalQuestions,
  tools,
}: Root): Promise<void> {
  const { env } = process;
  const tests = env.TARVIK_SMOKE === '1';
  const picture = env.TARVIK_SHOT;
  if (!desktop.window || (!tests && picture === undefined)) return;

  const { PageDriver } = await import('../desktop/driver.ts');
  const page = new PageDriver(desktop.window);
  if (picture !== undefined) {
    const { takeScreenshot } = await import('../selftest/screenshot.ts');
    const drawn = takeScreenshot(page, picture, env).then(
      () => 0,
      (error) => {
        console.error(`No screenshot: ${error.message}`);
        return 1;
      },
    );
    // With both, the test decides when the program ends, and how.
    if (!tests) {
      const code = await drawn;
      await endings.endAll();
      return desktop.exit(code);
    }
  }
  const { SelfTest } = await import('../selftest/selftest.ts');
  const { stages } = await import('../selftest/stages.ts');
  const lent = {
    setPulls: (pulls: typeof branchPulls.lent) => (branchPulls.lent = pulls),
    removalQuestion: () => removalQuestions.last,
    async callTool(tool: string, args: Record<string, unknown>) {
      const { content } = await tools[tool as ToolName](args, { cwd: null, gone: new AbortController().signal });
      return content.map((part) => (part.type === 'text' ? part.text : '')).join('\n');
    },
    agentLaunch,
  };
  const host = { page, lent, profile: desktop.folders.profile, env, settle: () => endings.endAll() };
  await desktop.exit(await new SelfTest(host, stages).run());
}
