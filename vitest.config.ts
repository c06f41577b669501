import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

const PROGRAM_TESTS = 'tests/program/**/*.test.{ts,tsx}';
/** These press real keys in real windows, so they run after all others, and few at a time. */
const WINDOW_TESTS = readdirSync(join(import.meta.dirname, 'tests/program'))
  .map((name) => `tests/program/${name}`)
  .filter((path) => /\.test\.tsx?$/.test(path))
  .filter((path) => /#tests\/(windowed|user)'/.test(readFileSync(join(import.meta.dirname, path), 'utf8')));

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
    // A file with a browser and a back end keeps more than one core busy.
    maxWorkers: '75%',
    sequence: { sequencer: LongestFirst },
    // Time limits only end tests that hang: a busy machine must not fail a sound one.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 20_000, interval: 20 } },
    projects: [
      {
        extends: true,
        test: { name: 'unit', include: ['**/*.test.{ts,tsx}'], exclude: [PROGRAM_TESTS, 'node_modules', 'dist'] },
      },
      { extends: true, test: { name: 'program', include: [PROGRAM_TESTS], exclude: WINDOW_TESTS } },
      { extends: true, test: { name: 'windows', include: WINDOW_TESTS, maxWorkers: 4, sequence: { groupOrder: 1 } } },
    ],
  },
});
