/*
 * The first generation of the schema, which is older than the numbered migrations. It is ensured at every
 * writable open and only creates what is missing. It is a stored format and stays as it is: a change to the
 * schema is a new file in ../migrations. Columns stand in another order in an upgraded file than in a new one,
 * so always address them by name.
 */
import { safeAddColumn } from '../add-column';
import type { Db } from '../sqlite';
import { isVecAvailable } from '../vec';
import { AGENT_RUNS_SQL, ASYNC_EVENTS_SQL } from './agents';
import { AUTOMATIONS_SQL } from './automations';
import { DOCUMENT_COLLECTIONS_SQL, VECTORS_SQL } from './collections';
import {
  CHAPTERS_SQL,
  CONVERSATION_INDEXES_SQL,
  CONVERSATIONS_SQL,
  SESSION_SEARCH_SQL,
  STAGE_METRICS_SQL,
} from './conversations';
import { EVENTS_SQL } from './events';
import { PROJECT_REPOS_SQL, PULL_REQUESTS_SQL } from './github';
import { MEMORY_SQL } from './memory';
import { OUTPUT_FILTERS_SQL } from './output-filters';
import { PLANS_SQL } from './plans';
import { PROJECTS_SQL } from './projects';
import { TOOLS_SQL } from './tools';

export function initLegacySchema(db: Db): void {
  initCoreDomainTables(db);
  applyLegacyColumnMigrationsBatchA(db);
  initChaptersAsyncEvents(db);
  applyLegacyColumnMigrationsBatchB(db);
  initGithubRagSessionsSnip(db);
  initStageMetricsTable(db);
  initVecTable(db);
}

function initCoreDomainTables(db: Db): void {
  db.exec(CONVERSATIONS_SQL);
  db.exec(MEMORY_SQL);
  db.exec(TOOLS_SQL);
  db.exec(AUTOMATIONS_SQL);
  db.exec(PROJECTS_SQL);
  db.exec(PLANS_SQL);
  db.exec(EVENTS_SQL);
  db.exec(AGENT_RUNS_SQL);
}

function applyLegacyColumnMigrationsBatchA(db: Db): void {
  safeAddColumn(db, 'conversations', "kind TEXT NOT NULL DEFAULT 'local'");
  safeAddColumn(db, 'conversations', 'worktree_path TEXT');
  safeAddColumn(db, 'conversations', 'project_id TEXT');
  safeAddColumn(db, 'conversations', 'archived INTEGER NOT NULL DEFAULT 0');
  safeAddColumn(db, 'conversations', 'pinned_at INTEGER');
  safeAddColumn(db, 'messages', 'tool_calls TEXT');
  safeAddColumn(db, 'messages', 'retrieval_id TEXT');
  safeAddColumn(db, 'messages', 'draft TEXT');
  safeAddColumn(db, 'messages', 'reasoning TEXT');
  safeAddColumn(db, 'tool_calls', 'approval_source TEXT');
  safeAddColumn(db, 'hooks', "language TEXT NOT NULL DEFAULT 'shell'");
  safeAddColumn(db, 'hooks', 'timeout_ms INTEGER NOT NULL DEFAULT 5000');
  safeAddColumn(db, 'conversations', 'plan_mode_active INTEGER NOT NULL DEFAULT 0');
}

function initChaptersAsyncEvents(db: Db): void {
  db.exec(CHAPTERS_SQL);
  safeAddColumn(db, 'messages', 'compressed_into TEXT');
  db.exec(ASYNC_EVENTS_SQL);
}

function applyLegacyColumnMigrationsBatchB(db: Db): void {
  safeAddColumn(db, 'tool_calls', 'parent_call_id TEXT');
  safeAddColumn(db, 'messages', 'documents TEXT');
  safeAddColumn(db, 'messages', 'stage TEXT');
  safeAddColumn(db, 'messages', 'content_raw TEXT');
}

function initGithubRagSessionsSnip(db: Db): void {
  db.exec(CONVERSATION_INDEXES_SQL);
  db.exec(PROJECT_REPOS_SQL);
  db.exec(PULL_REQUESTS_SQL);
  db.exec(DOCUMENT_COLLECTIONS_SQL);
  db.exec(SESSION_SEARCH_SQL);
  db.exec(OUTPUT_FILTERS_SQL);
}

function initStageMetricsTable(db: Db): void {
  db.exec(STAGE_METRICS_SQL);
}

/** Everything but search by meaning works without vectors, so this step never fails the open. */
function initVecTable(db: Db): void {
  if (!isVecAvailable()) return;
  try {
    db.exec(VECTORS_SQL);
  } catch (error) {
    console.warn('[db] rag_chunk_vec creation failed (continuing without vec):', error);
  }
}
