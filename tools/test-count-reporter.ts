import type { Reporter, TestModule } from 'vitest/node';

/** Ends the output with one plain line of counts that every build server understands. */
export default class TestCountReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], errors: readonly unknown[]) {
    const tests = modules.flatMap((module) => [...module.children.allTests()]);
    const count = (state: string) => tests.filter((test) => test.result().state === state).length;
    // A file that could not be loaded has no tests, so it counts as one failure.
    const unloaded = modules.filter((module) => module.errors().length > 0);
    console.log(`\n${count('passed')} passed, ${count('failed') + unloaded.length + errors.length} failed`);
  }
}
