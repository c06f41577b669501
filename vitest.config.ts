import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

const PROGRAM_TESTS = 'tests/program/**/*.test.{ts,tsx}';

/** Files that start the program take longest. They go first, and the short ones keep every core busy to the end. */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const isLong = ({ moduleId }: TestSpecification) =>
      /\/(ui|tests)\//.test(moduleId.slice(this.ctx.config.root.length));
    return (await super.sort(files)).sort((a, b) => Number(isLong(b)) - Number(isLong(a)));
  }
}

export default defineConfig({
  test: {
    globalSetup: 'scripts/before-tests.js',
    setupFiles: 'tests/kit/setup.ts',
    restoreMocks: true,
    unstubEnvs: true,
    silent: 'passed-only',
    // Most files wait now and then for a page or a timer.
    maxWorkers: Math.ceil(availableParallelism() * 1.25),
    sequence: { sequencer: LongestFirst },
    // Time limits only end tests that hang: a busy machine must not fail a sound one.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 20_000, interval: 20 } },
    projects: [
      { extends: true, test: { name: 'program', include: [PROGRAM_TESTS] } },
      {
        extends: true,
        test: { name: 'unit', include: ['**/*.test.{ts,tsx}'], exclude: [PROGRAM_TESTS, 'node_modules', 'dist'] },
      },
    ],
  },
});
