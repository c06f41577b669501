/*
 * Runs shell commands in a small program and checks how output filters shorten what the model
 * reads. Commands go in as JSON lines on standard input, and `run` takes the answers from the
 * program's output. The steps build on each other: the filter must be loaded before the first
 * command, and the history cleared before suggestions are counted.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { snip } from '#bridge';
import type { ShellCommandArgs } from '#services/exec';
import type { Program } from '#tests/program';
import { launchProgram } from '#tests/running';

const SEQ_FILTER = `
name: seq
description: Counts the tens.
match: { command: seq }
pipeline:
  - { action: aggregate, counters: [{ name: tens, pattern: 0$ }], totalAs: all }
  - { action: format_template, template: '{{counter:tens}} of {{counter:all}}' }
`;

/** The standard output that the model reads. */
async function run(program: Program, args: ShellCommandArgs): Promise<string | undefined> {
  const answers = () => [...program.output().matchAll(/^Answer (.*)\n/gm)];
  // Output accumulates, so the number of earlier answers is also the index of the next one. Runs
  // must therefore not overlap.
  const count = answers().length;
  program.stdin.write(`${JSON.stringify(args)}\n`);
  await expect.poll(answers).toHaveLength(count + 1);
  const { result } = JSON.parse(answers()[count]![1]!);
  return /--- stdout ---\n(.*)\n--- stderr ---/s.exec(result)?.[1];
}

test('a filter saved while the program runs shrinks the next command, and what stays raw is suggested', async () => {
  const program = await launchProgram({ entry: 'tests/children/shell-command-program.ts' });
  await expect.poll(program.output).toContain('[snip-loader] watching');
  expect(await program.call(snip.listFilters)).toContainEqual(
    expect.objectContaining({ name: 'git-status', source: 'built-in' }),
  );

  // The program has to be watching by now, and the change must be received before a command runs,
  // or the old filters would apply.
  writeFileSync(join(program.userData, 'snip', 'filters', 'seq.yaml'), SEQ_FILTER);
  await expect.poll(() => program.received(snip.onFiltersChanged)).not.toEqual([]);
  // Ten numbers end in 0. The total is 101 because the empty piece after the last line break
  // counts too.
  expect(await run(program, { command: 'seq 100' })).toBe('10 of 101');
  // The digits take 9 + 180 + 3 bytes and the line breaks 100, which makes 292; `10 of 101` takes
  // 9. A quarter of each, rounded up, gives 73 and 3 tokens, and 1 - 3/73 is 0.9589.
  expect(await program.call(snip.stats)).toMatchObject({
    totalEvents: 1,
    totalBytesBefore: 292,
    totalBytesAfter: 9,
    totalTokensBefore: 73,
    totalTokensAfter: 3,
    avgSavings: expect.closeTo(0.9589, 4),
  });
  expect(await run(program, { command: 'seq 100', bypass_snip: true })).toMatch(/^(\d+\n){100}$/);

  await program.call(snip.clearHistory);
  // The pipe keeps the filter away although the command begins with `seq`. Its 6 bytes come to 2
  // tokens in the suggestion.
  expect(await run(program, { command: 'seq 100 | head -3' })).toBe('1\n2\n3\n');
  expect((await program.call(snip.discover)).suggestions).toMatchObject([
    { commandPattern: 'seq', runs: 1, estimatedTokens: 2, suggestedCategory: 'other' },
  ]);
});
