// Ends a run of the tests with the names of all that needed a second try, and what the first one failed with.

import type { Reporter, TestCase } from 'vitest/node';

export default class SecondTries implements Reporter {
  readonly #found: string[] = [];

  onTestCaseResult(test: TestCase): void {
    if (!test.diagnostic()?.flaky) return;
    const [error] = test.result().errors ?? [];
    // Where a page was pressed, the reason stands below the first line.
    const reason = (error?.message ?? '').trim().split('\n').slice(0, 20);
    this.#found.push([`${test.module.relativeModuleId}: ${test.fullName}`, ...reason].join('\n    '));
  }

  onTestRunEnd(): void {
    if (this.#found.length) console.log(`Needed a second try:\n\n  ${this.#found.join('\n  ')}\n`);
  }
}
