// Runs every check, says how long each stage took, and ends with the line `N passed, N failed`.

import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { ROOT, run } from './run.js';
import { installSystemPackages, TO_TEST } from './system-packages.js';

const summary = [];
const total = { passed: 0, failed: 0, skipped: 0 };

const node = (...args) => run(process.execPath, args);

const isSetUp = stage('set-up', () => {
  installSystemPackages(TO_TEST);
  return node('scripts/setup.js');
});
if (isSetUp) {
  stage('type check', () => node('node_modules/typescript/bin/tsc'));
  stage('lint', () => node('node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings'));
  stage('folder rules', () => node('scripts/check-layers.js'));
  stage('unit tests', () => vitest('unit'));
  stage('whole-program tests', () => vitest('program'));
}

console.log(`\n${summary.join('\n')}`);
if (total.skipped > 0) console.log(`${total.skipped} skipped`);
console.log(`${total.passed} passed, ${total.failed} failed`);
process.exitCode = total.failed > 0 ? 1 : 0;

/** A stage that fails without a failing test counts as one failure. */
function stage(name, work) {
  console.log(`\n── ${name}`);
  const [start, failedBefore] = [performance.now(), total.failed];
  const ok = work();
  if (!ok && total.failed === failedBefore) total.failed += 1;
  summary.push(`${name}: ${ok ? 'ok' : 'FAILED'} in ${((performance.now() - start) / 1000).toFixed(1)} s`);
  return ok;
}

function vitest(project) {
  const report = join(ROOT, 'dist', `${project}-tests.json`);
  rmSync(report, { force: true });
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile=${report}`];
  const ok = node('node_modules/vitest/vitest.mjs', 'run', `--project=${project}`, ...reporters);
  if (!existsSync(report)) return false;
  const counts = JSON.parse(readFileSync(report, 'utf8'));
  total.passed += counts.numPassedTests;
  total.failed += counts.numFailedTests;
  total.skipped += counts.numPendingTests;
  return ok;
}
