import { defineConfig } from 'vitest/config';

/** What a test still logs when it is over must not make the run fail: it is written out by the test's own process. */
const logging = { disableConsoleIntercept: true };

const browser = {
  ...logging,
  testTimeout: 120_000,
  hookTimeout: 120_000,
  // Several browsers at once can keep one waiting too long; what is broken fails twice.
  retry: 1,
  // A busy computer takes its time.
  expect: { poll: { timeout: 20_000 } },
  maxWorkers: 4,
  sequence: { groupOrder: 1 },
};

export default defineConfig({
  test: {
    reporters: ['default', './tests/second-tries.ts'],
    projects: [
      {
        // Records in, records out: no browser, no application. Some talk to an online service of their own.
        test: {
          name: 'modules',
          ...logging,
          testTimeout: 120_000,
          expect: { poll: { timeout: 20_000 } },
          include: ['src/**/*.test.ts'],
          exclude: ['src/**/*.browser.test.ts'],
        },
      },
      {
        // Page modules in a real browser.
        test: { name: 'pages', include: ['src/**/*.browser.test.ts'], ...browser },
      },
      {
        // Journeys through the running application.
        test: { name: 'journeys', include: ['tests/**/*.test.ts'], globalSetup: 'tests/build.ts', ...browser },
      },
    ],
  },
});
