// Vitest runs this once for each project that has a test to run, so only what those tests need is built.

import { build } from './build.js';
import { testBuildsFolder } from './test-builds.js';

/** @param {import('vitest/node').TestProject} project */
export async function setup({ name }) {
  testBuildsFolder();
  if (name === 'program' || name === 'windows') {
    if (!(await build())) throw new Error('The program cannot be built');
    return;
  }
  // A thread cannot run TypeScript. Few tests start one, so a worker that does not compile must not stop the others.
  if (!(await build(['worker']))) console.warn('Tests that start a worker get its last build.');
}
