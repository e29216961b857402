// Ends a run of the tests with the names of all that needed a second try, and what the first one failed with.

import type { Reporter, TestCase } from 'vitest/node';

export default class SecondTries implements Reporter {
  readonly #found: string[] = [];

  onTestCaseResult(test: TestCase): void {
    if (!test.diagnostic()?.flaky) return;
    const [error] = test.result().errors ?? [];
    const [reason] = (error?.message ?? '').split('\n');
    this.#found.push(`${test.module.relativeModuleId}: ${test.fullName}\n    ${reason}`);
  }

  onTestRunEnd(): void {
    if (this.#found.length) console.log(`Needed a second try:\n\n  ${this.#found.join('\n  ')}\n`);
  }
}
