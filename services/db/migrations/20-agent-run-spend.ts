/*
 * Adds two counters to agent_runs. Older runs read as 0, which cannot be told from a run that
 * really used nothing.
 */
import { safeAddColumn } from '../add-column';
import type { Migration } from './migration';

export const agentRunSpend: Migration = {
  version: 20,
  description:
    'Agentic Orchestration AO-4 — agent_runs receipt columns (tokens_est, tool_calls) so each fork completion ' +
    'carries an auditable spend receipt',
  up(db) {
    safeAddColumn(db, 'agent_runs', 'tokens_est INTEGER NOT NULL DEFAULT 0');
    safeAddColumn(db, 'agent_runs', 'tool_calls INTEGER NOT NULL DEFAULT 0');
  },
};
