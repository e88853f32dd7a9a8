import { defineConfig } from 'vitest/config';

const common = {
  testTimeout: 30_000,
  hookTimeout: 60_000,
};

export default defineConfig({
  test: {
    reporters: ['default'],
    // What programs say matters when a test fails.
    silent: 'passed-only',
    projects: [
      {
        test: {
          ...common,
          name: 'parts',
          include: ['{src,mc_server,sandbox}/**/*.test.{ts,tsx}'],
          sequence: { groupOrder: 0 },
        },
      },
      {
        // Each of these runs whole applications, with browser, services and games: few at a time, after the others.
        test: {
          ...common,
          name: 'application',
          include: ['tests/**/*.test.ts'],
          testTimeout: 120_000,
          maxWorkers: 3,
          // A machine that stands still for a moment may cost one a deadline; a fault shows twice.
          retry: 1,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
