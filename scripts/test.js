// `npm test` runs every check, says how long each stage took, and ends with the line `N passed, N failed`.
// `npm test -- <path…>` runs only the tests of those folders or files, and passes further options on to Vitest.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from './build.js';
import { install } from './install.js';
import { run } from './run.js';
import { readIfThere } from './steps.js';
import { installSystemPackages, TO_COMPILE, TO_TEST, TO_TEST_QUICKLY } from './system-packages.js';

const selection = process.argv.slice(2);
const summary = [];
const total = { passed: 0, failed: 0, skipped: 0 };
let failedStages = 0;

const node = (...args) => run(process.execPath, args);

const isSetUp = await stage('set-up', setUp);
if (isSetUp && selection.length > 0) {
  await stage('tests', () => vitest(...selection));
} else if (isSetUp) {
  const [isBuilt] = await Promise.all([
    stage('build', build),
    stage('type check', () => run('npm', ['run', '--silent', 'types'])),
    stage('lint', () => node('node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings')),
    stage('folder rules', () => node('scripts/check-layers.js')),
  ]);
  if (isBuilt) await stage('tests', vitest);
}

total.failed += failedStages;
console.log(`\n${summary.join('\n')}`);
if (total.skipped > 0) console.log(`${total.skipped} skipped`);
console.log(`${total.passed} passed, ${total.failed} failed`);
process.exitCode = total.failed > 0 ? 1 : 0;

/** Compiling SQLite keeps one core busy for long, and the system's packages arrive meanwhile. */
async function setUp() {
  await installSystemPackages(TO_COMPILE);
  const installing = install();
  await installSystemPackages(TO_TEST);
  await installSystemPackages(TO_TEST_QUICKLY);
  return installing;
}

/** A stage that fails without a failing test counts as one failure. */
async function stage(name, work) {
  console.log(`\n── ${name}`);
  const [start, failedBefore] = [performance.now(), total.failed];
  const ok = await work();
  if (!ok && total.failed === failedBefore) failedStages += 1;
  summary.push(`${name}: ${ok ? 'ok' : 'FAILED'} in ${((performance.now() - start) / 1000).toFixed(1)} s`);
  return ok;
}

async function vitest(...args) {
  const folder = mkdtempSync(join(tmpdir(), 'oskavel-report-'));
  const reportFile = join(folder, 'report.json');
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile=${reportFile}`];
  const ok = await node('node_modules/vitest/vitest.mjs', 'run', ...reporters, ...args);
  const report = readIfThere(reportFile);
  rmSync(folder, { recursive: true });
  if (!report) return false;
  const counts = JSON.parse(report);
  total.passed += counts.numPassedTests;
  total.failed += counts.numFailedTests;
  total.skipped += counts.numPendingTests;
  return ok;
}
