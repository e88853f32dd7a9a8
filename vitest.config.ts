import { defineConfig } from 'vitest/config';

const common = {
  testTimeout: 30_000,
  hookTimeout: 60_000,
  expect: { poll: { timeout: 10_000 } }, // on a busy machine, many things take longer than a second
  setupFiles: ['src/node/testing/waiting.ts'],
};

/** Tests of pure rules and of the window's logic. */
const RULES = [
  'src/{shared,renderer,bridge}/**/*.test.{ts,tsx}',
  '{src,mc_server,sandbox,scripts}/**/*.rules.test.ts',
];

export default defineConfig({
  test: {
    reporters: ['default'],
    // What programs say matters when a test fails.
    silent: 'passed-only',
    projects: [
      {
        // Nothing but code: they run by themselves in seconds, with `npm test -- rules`.
        test: { ...common, name: 'rules', include: RULES, sequence: { groupOrder: 0 } },
      },
      {
        test: {
          ...common,
          name: 'parts',
          include: ['{src,mc_server,sandbox}/**/*.test.{ts,tsx}'],
          exclude: RULES,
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
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
