import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{src,mc_server,sandbox,tests}/**/*.test.{ts,tsx}'],
    testTimeout: 30_000,
    hookTimeout: 60_000,
    reporters: ['default'],
    // What programs say matters when a test fails.
    silent: 'passed-only',
  },
});
