// A run's journal: one line of JSON for its start, for each step that succeeded, and for its end. A resumed run
// takes from it the results of the steps that it would only repeat.

import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isRecord, parseJson, sha256Hex } from '#services/base';

export interface AgentRecord {
  type: 'agent';
  /** The number of the step in the order of calling. The lines stand in the order of finishing. */
  seq: number;
  promptHash: string;
  optsHash: string;
  label: string;
  phase?: string;
  agentType: string;
  startedAt: number;
  finishedAt: number;
  resultJson?: string;
  rawOutput: string;
  tokensUsedEstimate: number;
}

export type WorkflowJournalRecord =
  | { type: 'meta'; runId: string; metaName: string; argsHash: string; startedAt: number }
  | AgentRecord
  | { type: 'finished' | 'errored' | 'aborted'; finishedAt: number; agentCount: number; payload?: string };

export function journalPathFor(runId: string, journalDir: string): string {
  return join(journalDir, `${runId}.jsonl`);
}

export function appendJournalRecord(path: string, record: WorkflowJournalRecord): void {
  mkdirSync(dirname(path), { recursive: true });
  appendFileSync(path, `${JSON.stringify(record)}\n`);
}

/** A crash may have cut the last line. */
export function readJournal(path: string): WorkflowJournalRecord[] {
  const lines = existsSync(path) ? readFileSync(path, 'utf8').split('\n') : [];
  return lines.flatMap((line, index) => {
    const record = parseJson(line);
    if (isRecord(record)) return record as WorkflowJournalRecord;
    if (line.trim()) console.warn('[workflow-journal] skipped malformed line:', `${path}:${index + 1}`);
    return [];
  });
}

export function readAgentRecords(path: string): AgentRecord[] {
  return readJournal(path)
    .filter((record) => record.type === 'agent')
    .sort((a, b) => a.seq - b.seq);
}

/** The same for equal values, in whatever order their keys were written. */
export function hashOpts(value: unknown): string {
  return sha256Hex(stableStringify(value));
}

function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableStringify)}]`;
  if (!isRecord(value)) return JSON.stringify(value) ?? 'undefined';
  const keys = Object.keys(value).sort();
  return `{${keys.map((key) => `${JSON.stringify(key)}:${stableStringify(value[key])}`)}}`;
}
