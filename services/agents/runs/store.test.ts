/*
 * Checks the run store against both of its backings, the database and the memory that takes over
 * when the database file is unusable. The first test runs the same calls on each and expects equal
 * results. The others cover the size of the memory, the return to the database and the recovery
 * after a restart.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import type { AgentRunFilter } from '#bridge';
import { dbPath } from '#services/db';
import { useDatabase } from '#tests/database';
import { enterWork } from '../live-work';
import { finishRun, getRun, type InsertRunInput, insertRun, listRuns, recoverAgentRuns, updateRun } from './store';

useDatabase();

const add = (id: string, more?: Partial<InsertRunInput>) =>
  insertRun({ id, agentType: 'general', label: id, startedAt: 1, ...more });
const ids = (filter?: AgentRunFilter) => listRuns(filter).map(({ id }) => id);

/**
 * The text lacks the header that SQLite expects, so the file cannot be read as a database.
 */
function breakDatabase(): void {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  writeFileSync(dbPath(), 'This file is not a database.'.repeat(100));
}

test.each(['in the database', 'in memory'])('runs are finished, relabelled and filtered: %s', (place) => {
  if (place === 'in memory') breakDatabase();
  // Start times differ from insertion order on purpose: a=3, c=2, b=1 must list as "acb".
  add('a', { startedAt: 3, parentConvId: 'task', worktreePath: '/tree' });
  add('b', { startedAt: 1, parentRunId: 'a', background: true });
  add('c', { startedAt: 2 });
  finishRun({ id: 'a', status: 'error', finishedAt: 4, error: 'first' });
  // The second end replaces status and time, but the error "first" and the path "/tree" stay,
  // because this call gives no error and a null path.
  finishRun({ id: 'a', status: 'done', finishedAt: 5, resultText: 'text', worktreePath: null, tokensEst: 1 });
  finishRun({ id: 'c', status: 'aborted', finishedAt: 5 });
  finishRun({ id: 'absent', status: 'done', finishedAt: 5 });
  updateRun('a', { label: 'Renamed' });
  updateRun('a', {});

  expect(getRun('a')).toEqual({
    ...{ id: 'a', parentConvId: 'task', parentRunId: null, agentType: 'general', label: 'Renamed', status: 'done' },
    ...{ startedAt: 3, finishedAt: 5, resultText: 'text', error: 'first', worktreePath: '/tree', background: false },
    ...{ tokensEst: 1, toolCalls: 0 },
  });
  // An empty status list matches nothing, while a limit of -1 sets no limit and 2.7 lets two runs
  // through.
  const cases: [AgentRunFilter, string][] = [
    [{}, 'acb'],
    [{ status: [] }, ''],
    [{ status: ['done', 'aborted'] }, 'ac'],
    [{ status: 'running', parentRunId: 'a' }, 'b'],
    [{ parentConvId: null, background: false }, 'c'],
    [{ limit: 2.7 }, 'ac'],
    [{ limit: -1 }, 'acb'],
  ];
  expect(cases.map(([filter]) => [filter, ids(filter).join('')])).toEqual(cases);
});

test('memory holds the newest 500 runs, and the database is tried again after 30 seconds', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  breakDatabase();
  // This adds 501 runs, one too many, so "run 0" has to go.
  for (let number = 0; number <= 500; number++) add(`run ${number}`);
  rmSync(dbPath());
  vi.advanceTimersByTime(29_999);
  expect([ids().length, getRun('run 0')]).toEqual([500, null]);
  vi.advanceTimersByTime(1);
  // The list now comes from a fresh database file, which holds none of the runs kept in memory.
  expect(ids()).toEqual([]);
});

test('recovery spares live runs, and a run that another process finishes after all shows no restart', () => {
  for (const id of ['orphan', 'live', 'headless']) add(id);
  const settled = new Promise(() => {});
  enterWork({ id: 'live', kind: 'sub-agent', conversationId: null, identityId: null, abort() {}, settled });
  recoverAgentRuns();
  finishRun({ id: 'headless', status: 'done', finishedAt: 2, resultText: 'text' });

  expect(['orphan', 'live', 'headless'].map(getRun)).toMatchObject([
    { status: 'aborted', error: 'aborted: application restarted', finishedAt: expect.any(Number) },
    { status: 'running' },
    { status: 'done', error: null },
  ]);
});
