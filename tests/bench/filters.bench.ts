// What the built-in filters save on the recorded outputs of real tools, and what a call costs.

import { installDesktop } from '#platform';
import { closeDb, getDb } from '#services/db';
import { applySnip, initializeFilterLoader, shutdownFilterLoader } from '#services/exec';
import { type CommandOutput, readCommandOutputs, shellResult } from '../kit/command-outputs';
import { createFakeDesktop } from '../kit/fakes/desktop';
import { tempFolder } from '../kit/temp';
import { figure, measure } from './figures';

const recorded = readCommandOutputs();

/**
 * Filters are switched on and not bypassed, so every output takes the path of an ordinary command.
 */
function filter(output: CommandOutput) {
  return applySnip(output.command, shellResult(output), { snipEnabled: true, bypassThisCall: false }).result;
}

function savings(name: string, outputs: CommandOutput[]): void {
  const size = (all: { stdout: string; stderr: string }[]) =>
    all.reduce((sum, { stdout, stderr }) => sum + stdout.length + stderr.length, 0);
  // Counts stdout and stderr together: 1,000 characters cut to 250 are 75 % saved. A filter that
  // adds text pushes the figure down, even below zero.
  const [before, after] = [size(outputs), size(outputs.map(filter))];
  const beside = `${before} to ${after} characters, ${outputs.length} outputs`;
  figure(`saved by filters, ${name}`, (1 - after / before) * 100, '%', beside);
}

installDesktop(createFakeDesktop(tempFolder()));
// Opens the database beforehand, which keeps that cost out of the next figure.
getDb();
figure('installing and loading the built-in filters', (await measure(initializeFilterLoader)).ms, 'ms');

// A Set keeps the order of first appearance, so the families print in the order of the recordings.
for (const family of new Set(recorded.map((output) => output.family))) {
  savings(
    family,
    recorded.filter((output) => output.family === family),
  );
}
savings('all', recorded);
// A second pass over all outputs, divided by their number, so this is a mean and not a median.
figure('filtering and recording one output', (await measure(() => recorded.map(filter))).ms / recorded.length, 'ms');

shutdownFilterLoader();
closeDb();
