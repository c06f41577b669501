/*
 * Tries the dry run on the scaffold and on a text with nested, repeated and commented calls.
 */
import { expect, test } from 'vitest';
import { dryRunWorkflowSource, workflowScaffold } from './scripts';

test('a dry run lists calls in the order of the text, and each warning once', () => {
  expect(dryRunWorkflowSource(workflowScaffold())).toMatchObject({ calls: [{ kind: 'agent' }], warnings: [] });
  const { calls, warnings } = dryRunWorkflowSource(
    'Date.now(); // agent (\n  x.workflow(subagent(Math.random(), Math.random())); agent()',
  );
  // The first is the one in the comment. `subagent(` is not counted, because no word boundary
  // stands before its `agent`.
  expect(calls.map(({ kind }) => kind)).toEqual(['agent', 'workflow', 'agent']);
  expect(calls[0]?.preview).toContain('// agent ( x.workflow(');
  // The warnings follow the order of their table, not of the text, where Date.now() comes first.
  expect(warnings).toEqual([
    'Math.random() will be stubbed in dry-run mode.',
    'Date.now() will be fixed in dry-run mode.',
  ]);
});
