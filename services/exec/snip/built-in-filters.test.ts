/*
 * Runs the active filters over sample command outputs and checks that they save tokens without
 * losing what matters. The first test looks for the words that must survive; the second adds
 * foreign lines to each sample and expects them back untouched. Soft expectations let a run go on,
 * so that it can report the faults of several samples.
 */
import { stripVTControlCharacters } from 'node:util';
import { afterEach, expect, test, vi } from 'vitest';
import { readCommandOutputs, shellResult } from '#tests/command-outputs';
import { useDatabase } from '#tests/database';
import { applySnip } from './apply';
import { parseCommand } from './command-line';
import { listActiveFilters, reloadAllFilters, shutdownFilterLoader } from './loader';
import { selectFilter } from './select';

const OUTPUTS = readCommandOutputs();
/** One passing test of the samples has "an error" in its name. */
const BAD_NEWS = /fail|(?<!an )\berror\b|warning|fatal|panic|abort|conflict|not ok|could ?n[o']t/i;

useDatabase();
afterEach(shutdownFilterLoader);

/** Filters may change colours, padding and rules, but no word. */
const wordsOf = (text: string) => (stripVTControlCharacters(text).match(/[\p{L}\d]+/gu) ?? []).join(' ');

test('every built-in filter saves tokens on the output of its tool, and hides no bad news', () => {
  // A failing action is reported through console.error, so a spy without calls means that no step
  // failed.
  const logged = vi.spyOn(console, 'error');
  expect(reloadAllFilters().errors).toEqual([]);
  const saving = new Set<string>();

  for (const output of OUTPUTS) {
    const { command, filter, keeps } = output;
    expect.soft(selectFilter(parseCommand(command), listActiveFilters())?.name).toBe(filter);
    const { result, event } = applySnip(command, shellResult(output), { snipEnabled: true, bypassThisCall: false });
    if (event) saving.add(event.filter);

    const shown = `${result.stdout}\n${result.stderr}`;
    for (const text of keeps) expect.soft(shown, command).toContain(text);
    // For a successful command only the texts in keeps must survive; a failed one must also keep
    // its lines with bad news.
    if (output.exitCode === 0) continue;
    const badNews = `${output.stdout}\n${output.stderr}`
      .split('\n')
      .map(wordsOf)
      .filter((line) => BAD_NEWS.test(line));
    // Both sides are reduced to words, so a change of colour or padding is no loss.
    for (const line of badNews) expect.soft(wordsOf(shown), command).toContain(line);
  }

  // Fails when an active filter saves on none of the samples, so a new filter needs a sample too.
  expect(saving).toEqual(new Set(listActiveFilters().map(({ name }) => name)));
  expect(logged).not.toHaveBeenCalled();
});

test('every built-in filter lets through what it does not know', () => {
  reloadAllFilters();
  const strange = 'Segmentation fault (core dumped)\n✓ 3 passed, ✗ 2 failed\nPASS 3 FAIL 2\nok 1 - a # TODO';
  for (const { command, exitCode, stdout, stderr } of OUTPUTS) {
    // The foreign lines go last in stdout and first in stderr, and must come back as one unbroken
    // block.
    const raw = shellResult({ exitCode, stdout: `${stdout}\n${strange}`, stderr: `${strange}\n${stderr}` });
    const { result } = applySnip(command, raw, { snipEnabled: true, bypassThisCall: false });
    expect.soft(result.stdout, command).toContain(strange);
    expect.soft(result.stderr, command).toContain(strange);
  }
});
