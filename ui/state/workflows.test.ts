/*
 * Feeds progress events to the workflows store and checks the run views that it folds from them.
 * The store is shared by the tests, so it is put back to its initial state before each one.
 */
import { beforeEach, expect, test } from 'vitest';
import type { WorkflowProgressEvent } from '#bridge';
import { useWorkflowsStore } from './workflows';

const runId = '0123456789';
const runs = () => useWorkflowsStore.getState().runs;

function report(...events: WorkflowProgressEvent[]): void {
  events.forEach(useWorkflowsStore.getState().applyProgress);
}

// With `true` the state is replaced and not merged, so nothing of an earlier test remains.
beforeEach(() => useWorkflowsStore.setState(useWorkflowsStore.getInitialState(), true));

test('any event makes its run appear, and the start begins it anew', () => {
  // The run that appeared last stands first. Without a seen start, a run is named by the first
  // eight characters of its id.
  report({ runId, kind: 'log', message: 'Early' }, { runId: 'later', kind: 'phase', phase: '' });
  const [later] = runs();
  expect(runs()).toMatchObject([
    { runId: 'later', phases: [] },
    { name: '01234567', status: 'running', startedAt: 0, log: [{ text: 'Early' }] },
  ]);

  report({ runId, kind: 'started', label: 'Audit' }, { runId, kind: 'finished', durationMs: 5, finalResult: 42 });
  expect(runs()[1]).toMatchObject({ name: 'Audit', status: 'done', log: [], finalResult: 42 });
  // The very same object, so events of one run leave the other untouched.
  expect(runs()[0]).toBe(later);
});

// The first end takes the third Scan chip and the second end the one before it. The last end names
// a phase that the run lacks, so it changes nothing.
test('the end of an agent closes the newest running chip that fits, in its own phase', () => {
  const scan = { runId, agentType: 'Explore', label: 'Scan', phase: 'Read' };
  report(
    { runId, kind: 'phase', phase: 'Read' },
    { ...scan, kind: 'agent:start' },
    { ...scan, kind: 'agent:start' },
    { ...scan, kind: 'agent:start' },
    { ...scan, kind: 'agent:start', label: 'Other' },
    { runId, kind: 'agent:start' },
    { ...scan, kind: 'agent:finish', status: 'done', agentRunId: 'agent-1', tier: 'pro' },
    { ...scan, kind: 'agent:finish', status: 'error', error: 'No key' },
    { ...scan, kind: 'agent:finish', status: 'done', phase: 'Unknown' },
  );
  expect(runs()[0]?.phases).toMatchObject([
    {
      title: 'Read',
      agents: [
        { status: 'running' },
        { status: 'error', error: 'No key' },
        { status: 'done', id: 'agent-1', tier: 'pro', cached: false },
        { status: 'running', label: 'Other' },
      ],
    },
    { title: '', agents: [{ status: 'running', label: 'general' }] },
  ]);
});
