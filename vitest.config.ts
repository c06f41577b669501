import { defineConfig } from 'vitest/config';

const PROGRAM_TESTS = 'tests/program/**/*.test.{ts,tsx}';

export default defineConfig({
  test: {
    globalSetup: 'scripts/before-tests.js',
    setupFiles: 'tests/kit/setup.ts',
    restoreMocks: true,
    unstubEnvs: true,
    silent: 'passed-only',
    // Time limits only end tests that hang: a busy machine must not fail a sound one.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 20_000, interval: 20 } },
    projects: [
      {
        extends: true,
        test: { name: 'unit', include: ['**/*.test.{ts,tsx}'], exclude: [PROGRAM_TESTS, 'node_modules', 'dist'] },
      },
      {
        extends: true,
        test: { name: 'program', include: [PROGRAM_TESTS], maxWorkers: 4, sequence: { groupOrder: 1 } },
      },
    ],
  },
});
