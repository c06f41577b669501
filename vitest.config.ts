import { readdirSync, readFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

const PROGRAM_TESTS = 'tests/program/**/*.test.{ts,tsx}';
/** They keep a browser and a back end busy. */
const VIEW_TESTS = '{ui,tests/kit,tests/looks}/**/*.test.{ts,tsx}';
/** These press real keys in real windows. Among other browsers they would wait too long for the screen. */
const WINDOW_TESTS = readdirSync(join(import.meta.dirname, 'tests/program'))
  .map((name) => `tests/program/${name}`)
  .filter((path) => /\.test\.tsx?$/.test(path))
  .filter((path) => /#tests\/(windowed|user)'/.test(readFileSync(join(import.meta.dirname, path), 'utf8')));

const LATER = { sequence: { groupOrder: 1 } };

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
      { extends: true, test: { name: 'program', include: [PROGRAM_TESTS], exclude: WINDOW_TESTS } },
      { extends: true, test: { name: 'views', include: [VIEW_TESTS] } },
      // The quick tests fill the cores that the windows leave.
      { extends: true, test: { name: 'windows', include: WINDOW_TESTS, ...LATER } },
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['**/*.test.{ts,tsx}'],
          exclude: [PROGRAM_TESTS, VIEW_TESTS, 'node_modules', 'dist'],
          ...LATER,
        },
      },
    ],
  },
});
