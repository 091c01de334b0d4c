/**
 * Ends a test run by naming what passed only when it was tried again, with what went wrong at first, and with one line
 * that counts what passed and failed.
 */
export default class ClosingLine {
  onTestRunEnd(modules, errors) {
    let passed = 0;
    let failed = errors.length;
    const late = [];
    for (const module of modules) {
      const tests = [...module.children.allTests()];
      late.push(...tests.filter((test) => test.diagnostic()?.retryCount > 0 && test.result().state === 'passed'));
      passed += tests.filter((test) => test.result().state === 'passed').length;
      failed += tests.filter((test) => test.result().state === 'failed').length;
      if (module.state() === 'failed' && !tests.some((test) => test.result().state === 'failed')) failed += 1;
    }
    // The other reporter writes its summary at the same event: ours comes last.
    process.once('exit', () => {
      for (const test of late) {
        console.log(`Passed only when tried again: ${test.module.relativeModuleId}, ${test.fullName}`);
        for (const { message, diff = '', stacks = [] } of test.result().errors ?? []) {
          const { line } = stacks.find(({ file }) => file === test.module.moduleId) ?? {};
          console.log(`${line ? `line ${line}: ` : ''}${message}\n${diff}`.trimEnd().replaceAll(/^/gm, '    '));
        }
      }
      process.stdout.write(`${passed} passed, ${failed} failed\n`);
    });
  }
}
