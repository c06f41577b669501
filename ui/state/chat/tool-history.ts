// The cards of earlier tool calls, rebuilt from the stored messages and the back end's ledger.

import {
  type Fields,
  type IpcResult,
  isRecord,
  type Message,
  parseJson,
  type ToolCallEvent,
  type ToolCallRecord,
} from '#bridge';
import { useToolsStore } from '../tools';

/** "unknown" is a call that the ledger lacks, or one that never ended and belongs to no running turn. */
export type ToolCallStatus = 'pending' | 'running' | 'success' | 'error' | 'denied' | 'unknown';

export interface ToolCallCard
  extends Partial<Pick<ToolCallEvent, 'title' | 'risks' | 'providerKind' | 'startedAt' | 'transcriptHidden'>> {
  callId: string;
  /** "history" for a rebuilt card. A live one has "internal", or the id of its MCP server. */
  serverId: string;
  toolName: string;
  args: Fields;
  /** The stored arguments, when they are no JSON object. */
  rawArguments?: string;
  status: ToolCallStatus;
  result?: string;
  /** `result` is only the ledger's shortened copy. */
  resultIsPreview?: boolean;
  duration?: number;
}

export const HISTORY = 'history';
/** The most that the back end hands out at once. */
const PAGE_SIZE = 500;

type FetchPage = (taskId: string, limit: number, offset: number) => Promise<IpcResult<ToolCallRecord[]>>;

export const isUnderWay = ({ status }: ToolCallCard) => status === 'running' || status === 'pending';

/** Throws when a page cannot be read. */
export async function loadToolLedger(taskId: string, fetchPage: FetchPage): Promise<ToolCallRecord[]> {
  // A call that starts meanwhile shifts the pages, so a record may come twice.
  const records = new Map<string, ToolCallRecord>();
  for (let offset = 0; ; offset += PAGE_SIZE) {
    const page = await fetchPage(taskId, PAGE_SIZE, offset);
    if (!page.success) throw new Error(page.error || 'Tool history is unavailable');
    for (const record of page.data) if (record.conversationId === taskId) records.set(record.id, record);
    if (page.data.length < PAGE_SIZE) return [...records.values()];
  }
}

/** `turnStart` is when the running turn began, if one runs. */
export function outcome(record?: ToolCallRecord, turnStart?: number): ToolCallStatus {
  if (!record) return 'unknown';
  if (record.status === 'done') return 'success';
  if (record.status === 'error' || record.status === 'denied') return record.status;
  if (turnStart === undefined || record.startedAt < turnStart) return 'unknown';
  return record.status === 'running' ? 'running' : 'pending';
}

export function hydrateToolHistory(messages: Message[], records: ToolCallRecord[], turnStart?: number): ToolCallCard[] {
  const ledger = new Map(records.map((record) => [record.id, record]));
  const results = new Map<string, string>();
  for (const { role, toolCallId, content } of messages) {
    if (role === 'tool' && toolCallId) results.set(toolCallId, content);
  }

  const hiddenTools = useToolsStore.getState().stubs.filter((tool) => tool.transcriptHidden);
  const cards = new Map<string, ToolCallCard>();
  function addCard(callId: string, toolName: string, args: Fields, askedAt?: number, rawArguments?: string): void {
    const [record, result] = [ledger.get(callId), results.get(callId)];
    cards.set(callId, {
      callId,
      serverId: HISTORY,
      toolName,
      args,
      rawArguments,
      transcriptHidden: hiddenTools.some(({ name }) => name === toolName),
      status: outcome(record, turnStart),
      result: result ?? record?.error ?? record?.result,
      resultIsPreview: result === undefined && Boolean(record?.result),
      startedAt: record?.startedAt ?? askedAt,
      duration: record?.durationMs,
    });
  }

  for (const { role, toolCalls, timestamp } of messages) {
    if (role !== 'assistant' || !toolCalls) continue;
    for (const { id, function: call } of toolCalls) {
      const args = parseJson(call.arguments);
      if (isRecord(args)) addCard(id, call.name, args, timestamp);
      else addCard(id, call.name, {}, timestamp, call.arguments);
    }
  }
  for (const { id, name, args } of records) if (!cards.has(id)) addCard(id, name, args);
  return byStart(cards);
}

/** Of two cards of one call, the live one stays. */
export function mergeToolHistory(history: ToolCallCard[], live: ToolCallCard[]): ToolCallCard[] {
  if (live.length === 0) return history;
  return byStart(new Map([...history, ...live].map((card) => [card.callId, card])));
}

function byStart(cards: Map<string, ToolCallCard>): ToolCallCard[] {
  return [...cards.values()].sort((a, b) => (a.startedAt ?? 0) - (b.startedAt ?? 0));
}
