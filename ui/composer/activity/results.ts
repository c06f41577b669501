// What the cards read out of a tool's result. A result is outside input, so no field is trusted to have its type.

import { asString, type Fields, fieldsOf, isRecord, listOf, parseJson } from '#bridge';
import type { ToolCallCard } from '#ui/state';

const PREVIEW_LINES = 4;
const PREVIEW_CHARACTERS = 240;

const asNumber = (value: unknown) => (typeof value === 'number' ? value : undefined);

export function isLongResult(result: string): boolean {
  return result.length > PREVIEW_CHARACTERS || result.split('\n').length > PREVIEW_LINES;
}

export interface ToolSearchView {
  query?: string;
  names: string[];
  error?: string;
}

export function parseToolSearchMatches(result: string | undefined): ToolSearchView | undefined {
  const { query, unlocked, tools, error } = fieldsOf(parseJson(result));
  const found = Array.isArray(unlocked) ? unlocked : listOf(tools).map((tool) => fieldsOf(tool).name);
  const names = [...new Set(found.flatMap((name) => asString(name) ?? []))];
  const view = { query: asString(query), names, error: asString(error) };
  return view.query || view.error || names.length > 0 ? view : undefined;
}

export const isPatchCall = ({ toolName }: ToolCallCard) => toolName.startsWith('pr_patch_');

/** What the result lacks, as after a failure, comes from the arguments. */
export function proposalOf({ toolName, args, result }: ToolCallCard) {
  const parsed = fieldsOf(parseJson(result));
  const proposal = fieldsOf(parsed.proposal ?? parsed);
  return {
    id: asString(proposal.id) ?? asString(args.proposalId),
    status: asString(proposal.status) ?? (toolName === 'pr_patch_accept' ? 'accepted' : 'pending'),
    patch: asString(proposal.patch) ?? asString(args.patch) ?? '',
  };
}

export interface AgentRunRow {
  /** Its place in the run, with whether it has ended: neither roles nor call ids need be unique. */
  id: string;
  role: string;
  status: 'done' | 'error' | 'running' | 'pending';
  elapsedMs?: number;
  tokensEstimate?: number;
  /** Its error, or else its output. */
  text?: string;
}

interface AgentRunView {
  rows: AgentRunRow[];
  totalElapsedMs?: number;
  synthesisNotes?: string;
}

/** Until there is a result, the rows are the tasks that were asked for. */
export function agentRunOf({ args, result, duration }: ToolCallCard, isRunning: boolean): AgentRunView {
  const { results, totalElapsedMs, synthesisNotes } = fieldsOf(parseJson(result));
  if (!Array.isArray(results)) {
    const roles = listOf(args.tasks).flatMap((task) => asString(fieldsOf(task).role) ?? []);
    const status = isRunning ? 'running' : 'pending';
    return { rows: roles.map((role, index) => ({ id: `pending-${index}`, role, status })), totalElapsedMs: duration };
  }
  return {
    rows: results.filter(isRecord).map(endedRow),
    totalElapsedMs: asNumber(totalElapsedMs) ?? duration,
    synthesisNotes: asString(synthesisNotes),
  };
}

function endedRow({ role, error, output, elapsedMs, tokensUsedEstimate }: Fields, index: number): AgentRunRow {
  return {
    id: `ended-${index}`,
    role: asString(role) ?? 'agent',
    status: asString(error) ? 'error' : 'done',
    elapsedMs: asNumber(elapsedMs),
    tokensEstimate: asNumber(tokensUsedEstimate),
    text: asString(error) ?? asString(output),
  };
}
